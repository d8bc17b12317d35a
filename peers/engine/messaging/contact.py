"""The command `message`: somebody writes to the bot, and this is what it answers."""
from agent import unattended
from ostrel_cli import gateway, json_file
from ostrel_cli.config import NAME, Profile
from ostrel_cli.config import profile as find_profile

from . import pairing, platforms


def message(profile: Profile, platform: str, user_id: str, text: str, user_name: str) -> str:
    """Plays the platform, which hands the message to the gateway: answering is work of that process."""
    if not _is_connected(profile, platform):
        raise RuntimeError(_where_connected(profile, platform))
    written = {"user_id": user_id, "user_name": user_name, "text": text}
    return gateway.post(profile, f"/api/messaging/platforms/{platform}/message", written)["answer"]


async def answer(profile: Profile, platform: str, user_id: str, text: str, user_name: str) -> str:
    if not _may_talk(profile, platform, user_id):
        platforms.send(profile, platform, user_id, "(a pairing code)")  # which belongs in no log
        code = pairing.request(profile, platform, user_id, user_name)
        return f"I don't know you yet. Give my owner this pairing code: {code}"
    reply = await _ask_agent(profile, platform, user_id, text)
    platforms.send(profile, platform, user_id, reply)
    return reply


def _is_connected(profile: Profile, platform: str) -> bool:
    return platforms.live_states(profile).get(platform, {}).get("state") == "connected"


def _where_connected(profile: Profile, platform: str) -> str:
    named = sorted(it.name for it in (profile.root / "profiles").glob("*") if NAME.fullmatch(it.name) and it.is_dir())
    for name in ("default", *named):
        if _is_connected(find_profile(name), platform):
            way = "Leave out -p" if name == "default" else f"Put -p {name} before the word message"
            return f"{platform} is connected in the profile {name}. {way}."
    return f"{platform} is not connected. Set it up, and start the gateway."


def _may_talk(profile: Profile, platform: str, user_id: str) -> bool:
    listed = profile.variable(f"{'QQ' if platform == 'qqbot' else platform.upper()}_ALLOWED_USERS").split(",")
    paired = [it["user_id"] for it in pairing.approved(profile) if it["platform"] == platform]
    return bool(user_id) and user_id in (*map(str.strip, listed), *paired)


async def _ask_agent(profile: Profile, platform: str, user_id: str, text: str) -> str:
    """Each contact has one conversation."""
    file, contact = profile.home / "contacts.json", f"{platform}:{user_id}"
    outcome = await unattended.answer(profile, platform, text, stored_id=json_file.read(file, {}).get(contact, ""))
    with json_file.changing(file, {}) as conversations:
        conversations[contact] = outcome.stored_id
    return outcome.error or outcome.text
