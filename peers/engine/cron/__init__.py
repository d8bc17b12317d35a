"""Scheduled jobs: their store, their times, and who runs them."""
