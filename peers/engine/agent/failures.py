"""How a turn may end other than well."""


class TurnFailed(Exception):
    """The text is shown to the user; `details` join the turn's last event."""

    def __init__(self, text: str, **details):
        super().__init__(text)
        self.details = details


class Refused(Exception):
    """The prompt was not taken: an `error` event tells why, and nothing completes."""
