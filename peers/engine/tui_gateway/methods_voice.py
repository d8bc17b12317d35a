"""What a voice call needs of a conversation: a place for what was said, and a way to correct its own task."""
from agent.session import Session
from ostrel_cli import switches
from ostrel_cli._desktop_initiator import typed_by_user

from .server import Refusal, of_session

MOST_MESSAGES = 32
CUT_OFF = "（语音回复已打断）"  # stands for a reply of which nothing was heard


@of_session("session.append_voice_transcript")
def append_transcript(session: Session, params: dict) -> dict:
    messages = params.get("messages")
    if params.get("stored_session_id") != session.stored_id:
        raise Refusal(4009, "the conversation has changed")
    if not isinstance(messages, list) or not 0 < len(messages) <= MOST_MESSAGES or not all(map(_well_formed, messages)):
        raise Refusal(4000, "invalid voice transcript")
    session.keep(typed_by_user(params.get("desktop_submit_proof"), session.profile.name, session.id, session.stored_id,
                               messages[0]["content"]))
    stored = {row["platform_message_id"] for row in session.store.messages(session.stored_id)}
    for message in messages:
        if message["platform_message_id"] not in stored:
            stored.add(message["platform_message_id"])
            _store(session, message)
    return {"stored_session_id": session.stored_id, "accepted": [message["platform_message_id"] for message in messages]}


def _well_formed(message: object) -> bool:
    return (isinstance(message, dict) and message.get("role") in ("user", "assistant")
            and isinstance(message.get("content"), str) and isinstance(message.get("platform_message_id"), str))


def _store(session: Session, message: dict) -> None:
    cut, parts = message.get("interrupted"), message.get("voice_playback")
    session.store.add_message(session.stored_id, message["role"], message["content"] or (CUT_OFF if cut else ""),
                              said_at=message.get("timestamp"), platform_message_id=message["platform_message_id"],
                              display_kind="realtime_voice_interrupted" if cut else "realtime_voice",
                              display_metadata={"voice_playback": parts} if parts else None)


@of_session("session.redirect_owned_turn")
def redirect_owned_turn(session: Session, params: dict) -> dict:
    """Unlike steering, it reaches the turn that it names or none."""
    turn, correction = session.turn, params.get("correction_id")
    reply = {"turn_id": params.get("expected_turn_id"), "correction_id": correction}
    if switches.on("no-steer"):
        return {**reply, "status": "unsupported"}
    if not turn or turn.id != reply["turn_id"] or params.get("stored_session_id") != session.stored_id:
        return {**reply, "status": "not-current"}
    if correction not in turn.corrections:
        turn.corrections.add(correction)
        turn.steer(str(params.get("text") or ""))
    return {**reply, "status": "received"}
