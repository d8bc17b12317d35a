"""Runs jobs: the gateway those that are due, the command line the one that it is asked for."""
import asyncio
import logging
import os
from datetime import datetime

import psutil

from agent import unattended
from messaging import platforms
from ostrel_cli import switches
from ostrel_cli.config import Profile

from . import jobs

log = logging.getLogger("cron")
_runs: set[asyncio.Task] = set()  # the loop itself holds them only weakly


def tick(profile: Profile) -> None:
    """Starts what is due, and comes again. Times that were missed make one run."""
    asyncio.get_running_loop().call_later(switches.seconds("tick") or 30, tick, profile)
    with jobs.changing(profile) as stored:
        due = [job for job in stored if job["next_run_at"] and datetime.fromisoformat(job["next_run_at"]) <= jobs.now()]
        for job in due:
            jobs.plan(job)
    for job in due:
        task = asyncio.create_task(run(profile, job["id"]))
        _runs.add(task)
        task.add_done_callback(_runs.discard)


async def run(profile: Profile, job_id: str) -> str:
    """"succeeded", "failed", or "skipped" while its last run goes on in any process."""
    with jobs.changing(profile) as stored:
        job = jobs.find(stored, job_id)
        if _still_runs(job.get("latest_execution") or {}):
            job.update(last_status="skipped", last_run_at=jobs.now().isoformat(), last_error=None)
            return "skipped"
        job["latest_execution"] = {"status": "running", "pid": os.getpid(), "born": psutil.Process().create_time()}
    outcome = await unattended.answer(profile, "cron", job["prompt"], {name: job.get(name) for name in jobs.ROUTE})
    undelivered = None if outcome.error else _deliver(profile, job["deliver"], outcome.text)
    status = "failed" if outcome.error else "succeeded"
    with jobs.changing(profile) as stored:
        for kept in (it for it in stored if it["id"] == job_id):  # unless it was removed meanwhile
            kept["repeat"]["completed"] += 1
            kept.update(last_run_at=jobs.now().isoformat(), last_status="error" if outcome.error else "ok",
                        last_error=outcome.error or None, last_delivery_error=undelivered,
                        latest_execution={"status": status, "session_id": outcome.stored_id})
    log.info("job %s %s", job_id, status)
    return status


def _still_runs(execution: dict) -> bool:
    try:
        process = psutil.Process(execution["pid"])
        return abs(process.create_time() - execution["born"]) < 2 and process.status() != psutil.STATUS_ZOMBIE
    except (KeyError, psutil.NoSuchProcess):  # it has ended, or was killed
        return False


def targets(profile: Profile) -> list[dict]:
    found = [{"id": "local", "name": "Local", "home_target_set": True, "home_env_var": None}]
    for platform in platforms.connected(profile.fresh()):
        variable = f"{platform['id'].upper()}_HOME_CHANNEL"
        found.append({"id": platform["id"], "name": platform["name"], "home_env_var": variable,
                      "home_target_set": bool(profile.fresh().variable(variable))})
    return found


def _deliver(profile: Profile, target_id: str, text: str) -> str | None:
    """Why the result didn't get there."""
    target = next((it for it in targets(profile) if it["id"] == target_id), None)
    if not target:
        return f"{target_id} is not connected."
    if not target["home_target_set"]:
        return f"{target['home_env_var']} is not set."
    if target_id != "local":
        platforms.send(profile, target_id, profile.fresh().variable(target["home_env_var"]), text)
    return None
