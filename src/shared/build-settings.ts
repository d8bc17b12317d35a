export interface BuildSettings {
  /** The release of the engine that this build installs. */
  engineRef: string;
  /** Two, tried in this order. Below each lie `releases/`, `plaza/`, `announcements.json` and `updates/`. */
  mirrors: string[];
  /** What the engine's installer on the mirrors must look like. */
  installerSha256: { 'install.sh': string; 'install.ps1'?: string };
  /** The public half of the Ed25519 key that signs updates, as PEM. */
  updateKey: string;
  /** What git clones the office companion from. */
  officeRepository: string;
  /** Where accounts and managed models are served. */
  serviceHost: string;
  /** The public registry: where its files are, the list of all of them, and its pages for people. Empty: there is none. */
  registry: { files: string; fileList: string; webView: string };
  /** The registry's front page, which the page of extensions links to. Empty: no link. */
  registryPage: string;
  /** The consoles of memory providers, by provider. One without an address gets no link. */
  memoryProviderUrls: Readonly<Record<string, string>>;
  /** What is left empty isn't shown. */
  community: {
    /** As people search for it in WeChat. */
    makerName: string;
    /** The code of the maker's account there: a data URL, or an https address. */
    qrPicture: string;
    website: string;
  };
}

/** All that the maker of a build provides. Nothing secret belongs here: it ships with the application. */
export const BUILD_SETTINGS: BuildSettings = {
  engineRef: 'v0.9.7-r2',
  mirrors: [],
  installerSha256: { 'install.sh': '', 'install.ps1': '' },
  updateKey: '',
  officeRepository: '',
  serviceHost: 'https://service.quorvel.example',
  registry: { files: '', fileList: '', webView: '' },
  registryPage: '',
  memoryProviderUrls: {},
  community: { makerName: '', qrPicture: '', website: '' },
};
