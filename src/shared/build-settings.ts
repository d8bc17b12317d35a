export interface BuildSettings {
  /** The release of the engine that this build installs. Empty: as the release calls itself. */
  engineRef: string;
  /** Two, tried in this order. Below each lie `releases/`, `plaza/`, `announcements.json` and `updates/`. */
  mirrors: string[];
  /** The public half of the Ed25519 key that signs updates, as PEM. */
  updateKey: string;
  /** What git clones the office companion from. */
  officeRepository: string;
  /** Where accounts and managed models are served. */
  serviceHost: string;
  /** The company that sends the codes for signing in, as the form names it. */
  codeSender: string;
  /** Where organisations are managed: an https origin, for a page below `/enterprise/`. */
  enterpriseCentre: string;
  /** What each token of an organisation begins with. */
  organisationTokenPrefix: string;
  /** DashScope's key for the engines of users who have none. Whoever has the package can read it. */
  dashscopeKey: string;
  /** From where engines download speech models and their like, in place of Hugging Face. */
  modelDownloads: string;
  /** What older versions put into an engine home, to be taken back where it is untouched; see `seeding/retirement.ts`. */
  retiredDefaults: Readonly<Record<string, unknown>>;
  /**
   * The public registry: where its files are, the list of all of them, and its pages for people. Empty: there is none.
   * `fileList` answers as GitHub's API does for the tree of a repository; at that API it gets the user's GitHub token.
   */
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

/** All that the maker of a build provides, as a checkout has it. `npm run package -- --settings FILE` has other values. */
export const CHECKOUT_SETTINGS: BuildSettings = {
  engineRef: '',
  mirrors: [],
  updateKey: '',
  officeRepository: '',
  serviceHost: 'https://service.quorvel.example',
  codeSender: 'Brontal',
  enterpriseCentre: '',
  organisationTokenPrefix: 'qv-org-rt1-',
  dashscopeKey: '',
  modelDownloads: '',
  retiredDefaults: {},
  registry: { files: '', fileList: '', webView: '' },
  registryPage: '',
  memoryProviderUrls: {},
  community: { makerName: '', qrPicture: '', website: '' },
};

/** The bundler puts a maker's settings here. */
declare const MAKER_SETTINGS: BuildSettings;

export const BUILD_SETTINGS = typeof MAKER_SETTINGS === 'undefined' ? CHECKOUT_SETTINGS : MAKER_SETTINGS;
