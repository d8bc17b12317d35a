"""Lists, approves and revokes contacts with the engine's own module, and prints the answer as one line of JSON.

    list | list-approved | approve PLATFORM CODE | revoke PLATFORM USER, and then perhaps --profile NAME
"""
import json
import sys


def answer(command: str, *words: str) -> dict:
    from messaging import pairing
    from ostrel_cli.config import profile

    # Read by their place, so that a code or a user's id is never taken for an option.
    given = 2 if command in ("approve", "revoke") else 0
    own = profile(words[given + 1] if words[given:] else None)
    field, act = {"list": ("pending", pairing.pending), "list-approved": ("approved", pairing.approved),
                  "approve": ("approved", pairing.approve), "revoke": ("revoked", pairing.revoke)}[command]
    return {"ok": True, field: act(own, *words[:given])}


try:
    print(json.dumps(answer(*sys.argv[1:])))
except Exception as error:  # whatever it is, the dialog says it
    print(json.dumps({"ok": False, "error": str(error)}))
