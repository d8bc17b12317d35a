"""Keeps memories in the profile itself. Needs no account."""
