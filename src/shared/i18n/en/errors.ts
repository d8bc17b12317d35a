export const errorsEn = {
  backendMessageNotSent: 'The local assistant could not start. This message was not sent; check the logs and retry.',
  backendMissingComponents:
    'Required components are missing from this local environment. View the log or confirm a repair installation.',
  backendCheckingComponents:
    'The local assistant could not start. Checking required components; no automatic reinstall or message send will occur.',
  backendStartupFailed:
    'The local assistant could not start. Missing components have not been confirmed; check the log and retry.',
  backendOpenLog: 'Show local log',
  installBroken: 'Quorvel is installed but appears to be broken. Try reinstalling to fix it.',
  verifyFailed:
    "Quorvel is installed, but a health check didn't complete. The app should still work — reinstall if you run into issues.",
  verifyReinstall: 'Reinstall',
  verifyDismiss: 'Dismiss',
};
