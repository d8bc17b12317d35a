"""Messengers. None is really spoken with: the command `message` plays a contact, and what is sent goes to the log."""
