/**
 * Supplies the English texts for installing or updating the engine, from the question before it to
 * progress, failure, notices and quitting midway. Codes are unique only within their group:
 * root-locked, disk-full and not-installed stand under both failures and maintenance, and
 * root-locked reads differently in each, so a lookup must pick the group first. Step 3 of 7 with
 * the title “Copy and check them” turns stepLabel into “Step 3/7: Copy and check them”. The
 * numbered steps are integer-like keys, which JavaScript enumerates first, so looping over steps
 * yields 1 to 7 before preparing, downloading and starting; don't take the display order from the
 * object.
 */
export const installEn = {
  preparing: 'Preparing…',
  startingInstall: 'Starting the installation…',
  waitingToStart: 'Waiting to start…',
  installingOstrel: 'Installing Quorvel',
  stepLabel: 'Step {{step}}/{{total}}: {{title}}',
  installationComplete: 'Installation Complete',
  continueToSetup: 'Continue',
  installationFailed: 'Installation Failed',
  installationFailedHint: 'Installation failed. Please try again or install via terminal.',
  retryInstallation: 'Try again',
  copyLogs: 'Copy log',
  copied: 'Copied!',
  confirmTitle: 'Before installing',
  confirmLocationLabel: 'Quorvel will be installed at:',
  confirmFresh: 'No existing installation was found here — a fresh copy will be set up.',
  confirmUpdate:
    'An existing Quorvel installation is here — it will be updated to the latest version. Chats and settings stay; files of your own in this folder are moved to a folder next to it.',
  confirmReplace:
    "A folder exists here but isn't a valid Quorvel installation — installing will replace it. What it holds is moved to a folder next to it, not deleted.",
  confirmNotInherited: "If you installed Quorvel somewhere else, or via the command line, it won't be carried over.",
  confirmInstallBtn: 'Install Quorvel',
  useExistingBtn: 'Use an existing installation',
  useExistingHint:
    'Select the folder that holds your existing Quorvel installation (the one containing the ostrel-agent folder).',
  useExistingInvalid: 'No usable Quorvel installation was found in that folder.',
  useExistingDone: 'Existing installation set — quit and reopen Quorvel to apply it.',
  useExistingQuitBtn: 'Quit Quorvel',
  steps: {
    preparing: 'Get ready',
    downloading: 'Download the installer',
    starting: 'Start the engine',
    '1': 'Check this computer',
    '2': 'Find the engine files',
    '3': 'Copy and check them',
    '4': 'Prepare Python',
    '5': 'Try the engine',
    '6': 'Put it in place',
    '7': 'Clean up',
  },
  failures: {
    'backend-update-in-progress': 'The engine is being updated. Try again when that has finished.',
    'backend-startup-owner-changed': 'The workspace changed meanwhile. Try again.',
    'root-locked': 'The workspace is locked, so the engine was left as it is.',
    cancelled: 'The installation was stopped. Nothing was changed.',
    'engine-needed': 'An agent is at work, so the engine was left as it is.',
    'backend-runtime-not-clean': 'Another Quorvel is running on this computer. Quit it, then try again.',
    'backend-locker-cleanup-unverified':
      'A program that uses the engine could not be stopped. Close it or restart this computer, then try again.',
    'not-installed': 'Quorvel is not installed. Please install it first.',
    'unknown-build':
      'The kind of this installation package is unknown. Use a complete installer, or contact your administrator.',
    'incomplete-build':
      'The installation package is incomplete. Use a complete offline installer, or contact your administrator.',
    'password-cancelled':
      'The administrator password is needed to install the browser libraries. Nothing was installed.',
    'no-curl': 'The installer needs curl. Install it first: sudo apt install curl',
    'no-script':
      'The installer could not be downloaded. Try again later. If it keeps failing, send the log to your administrator.',
    'script-denied':
      'The installer could not be read. Ask your IT to check the installation folder, its permissions and what security software has blocked. These folders may need to be trusted: %LOCALAPPDATA%\\Programs\\Quorvel, %LOCALAPPDATA%\\quorvel, %USERPROFILE%\\.quorvel-install-tmp. Then install again.',
    'spawn-failed': 'The installer could not be started.',
    'installer-busy': 'Another installation of the engine is still running. Try again when it has finished.',
    'no-python':
      'The engine needs Python 3.11 or newer with the packages fastapi, psutil, pyyaml, uvicorn and websockets. Install them, then try again.',
    'git-missing':
      'The installer’s Git was not found. Ask your IT to check the installation folder, its permissions and what security software has blocked. These folders may need to be trusted: %LOCALAPPDATA%\\Programs\\Quorvel, %LOCALAPPDATA%\\quorvel, %USERPROFILE%\\.quorvel-install-tmp. Then install again.',
    'disk-full': 'The disk is full. Free some space, then try again.',
    'payload-damaged':
      'The engine’s files in this package are damaged. Use a complete installer, or contact your administrator.',
    'update-unconfirmed':
      'The connection was lost before the update had ended. It may still be running on the host: check the engine’s version in a few minutes.',
    'installer-failed': 'The engine was not installed. The log says why.',
    'post-install-managed-runtime-not-converged':
      'The engine is installed, but one of its old processes could not be ended. Restart Quorvel.',
    'not-replaced':
      'The installer ended without putting a new engine in place. Use a complete installer, or contact your administrator.',
    'program-missing': 'The engine’s files are incomplete after the installation. The log says more.',
    'startup-failed': 'The new engine did not start. If the one before was kept, it is back in place.',
    'backend-ref-commit-failed':
      'The new engine’s version could not be recorded. Check that the disk has room and can be written, then try again.',
    unexpected: 'The engine was not installed, for an unexpected reason. The log may say more.',
  },
  notices: {
    'patch-failed': 'Dashboard compatibility check needs attention.',
    'gateway-not-restarted':
      'The update has finished, but the gateway is at work or couldn’t be stopped. It runs the old version until it is restarted.',
    'log-incomplete': 'Installation log incomplete',
    'inventory-incomplete':
      'It is unknown whether another Quorvel runs. The programs in the installation folder are checked all the same.',
    'records-unreadable':
      'Some records of running programs can’t be read. The known ones and the installation folder are checked all the same.',
    'stop-incomplete': 'Not everything stopped when asked. The programs in the installation folder are being ended.',
    'lockers-unverified':
      'Not every running program could be checked. If files turn out to be in use, close those programs and try again.',
    'venv-blocked': 'Other programs may be using the engine’s files. If the update fails, close them and try again.',
    'bytecode-left':
      'Old Python caches could not be removed, so the engine may fail to import a module. Close what uses the installation folder (antivirus, an editor, another Ostrel), then repair the installation. Restarting Quorvel won’t help.',
  },
  maintenance: {
    'not-installed': 'Quorvel is not installed. Please install it first.',
    'backend-update-in-progress': 'The engine is being updated. Try again when that has finished.',
    'root-locked': 'The workspace changed meanwhile. Try again.',
    'profile-busy': 'The profile could not be paused, so nothing was imported. Try again in a moment.',
    'newer-messages':
      'You have written to this profile since you agreed to the import, so it was left as it is. To replace it all the same, import again.',
    'archive-unusable': 'This file is no complete backup. Nothing was changed.',
    'backup-changed':
      'The file or the profiles here have changed since the question. Nothing was imported. Choose the file again.',
    'folder-shared': 'Its folder here is that of another profile.',
    'disk-full': 'There is not enough room on the disk. Free some space, then try again.',
    'nothing-to-migrate': 'No OpenClaw installation was found.',
    'command-failed': 'The engine could not finish this.',
  },
  agentWork: {
    chat: 'This profile is answering in a chat. Import again when it has finished.',
    gateway: 'This profile’s gateway is working on a scheduled task or a message. Import again when it has finished.',
    command:
      'This profile is working on a board’s task, or on a scheduled task that was run by hand. Import again when it has finished.',
  },
  quit: {
    title: 'Stop the installation and quit?',
    text: 'The engine is still being installed. If you quit now, everything stays as it was before.',
    confirm: 'Stop and quit',
    stay: 'Keep installing',
  },
  keptAt: 'Your own files from the engine’s folder are now in {{path}}',
  showLog: 'Show log',
  opening: 'Quorvel opens in a moment.',
  keepWorking: 'You can keep working in other windows.',
};
