"""Is the engine well, what can it do, and may it be stopped now?"""
import os

from fastapi import APIRouter, HTTPException

from agent import activity, contract

from . import VERSION, switches
from .config import profile as find_profile

router = APIRouter()


@router.get("/health")
@router.get("/api/health")
def health() -> dict:
    if switches.on("no-health"):
        raise HTTPException(503, "not ready")
    return {"status": "ok", "version": VERSION}


@router.get("/health/detailed")
def health_detailed() -> dict:
    counts = activity.counts()
    return {"platform": "ostrel-agent", "pid": os.getpid(), "gateway_state": "running",
            "gateway_busy": activity.busy(), "active_agents": counts.pop("active_agents"),
            "readiness": {"checks": {"background_queues": {"status": "ok", **counts}}}}


@router.get("/api/desktop/activity")
def desktop_activity(profile: str = "") -> dict:
    asked = find_profile(profile)
    return {"contract_version": 1, "runtime": "desktop-serve", "pid": os.getpid(), "profile": asked.name,
            "profile_home": str(asked.home), "busy": activity.busy(), **activity.counts()}


@router.get("/v1/runtime/capabilities")
def capabilities() -> dict:
    return {**contract.runtime(), "runtime_policy_capabilities": contract.policies(),
            "features": {"cron_job_route_contract": 1}}
