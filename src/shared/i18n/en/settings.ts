export const settingsEn = {
  title: 'Settings',
  appearanceHint: 'Choose your preferred interface appearance',
  nav: {
    appearance: 'Appearance',
    language: 'Language',
    groups: {
      general: 'General',
      ostrel: 'Quorvel',
    },
  },
  theme: {
    label: 'Theme',
    system: 'System',
    light: 'Light',
    dark: 'Dark',
    githubLight: 'Cool light',
    solarizedLight: 'Warm light',
  },
  roundedCorners: {
    label: 'Rounded corners',
    hint: 'Turn off for squared-off corners throughout the app',
  },
  font: {
    label: 'Font',
    manrope: 'Manrope',
    system: 'System',
    hint: 'Choose the interface font',
  },
  language: {
    label: 'Language',
  },
  backendSelfCheck: {
    startFailed: 'Local engine failed to start',
    programMissing:
      'Local engine files are incomplete. Use a complete installer to repair them, or contact your administrator.',
    open: 'View diagnostics',
  },
};
