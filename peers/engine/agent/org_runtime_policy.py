"""Which rules of organisations this engine keeps. Others load this file alone, without the rest of the engine."""

ORG_RUNTIME_POLICY_CAPABILITY = "org-fixed-payment-v1"
