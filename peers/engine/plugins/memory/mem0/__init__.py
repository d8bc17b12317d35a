"""Keeps memories with a service. Needs its key."""
