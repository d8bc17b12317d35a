import { MODEL_PROVIDER_CATALOG } from '../models/provider-catalog.ts';

/** One credential in the engine's `.env`, as the user fills it in. */
interface CredentialField {
  key: string;
  label: string;
  hint: string;
  /** Stands for a label that the texts don't have. */
  vendor?: string;
  /** Passwords are masked. */
  type: 'password' | 'text';
}

export interface CredentialSection {
  title: string;
  items: readonly CredentialField[];
}

const secret = (key: string, label: string, hint: string): CredentialField => ({
  key,
  label: `constants.${label}`,
  hint: `constants.${hint}`,
  type: 'password',
});

const VENDOR_FIELDS = MODEL_PROVIDER_CATALOG.flatMap(({ envKey, keyCard, name }): CredentialField[] =>
  envKey && keyCard ? [{ key: envKey, ...keyCard, vendor: name, type: 'password' }] : [],
);

/** The engine's credentials by what they are for. The first section's belong to model providers. */
export const SETTINGS_SECTIONS: readonly CredentialSection[] = [
  {
    title: 'constants.sectionLlmProviders',
    items: VENDOR_FIELDS,
  },
  {
    title: 'constants.sectionToolApiKeys',
    items: [
      secret('EXA_API_KEY', 'exaApiKey', 'exaHint'),
      secret('PARALLEL_API_KEY', 'parallelApiKey', 'parallelHint'),
      secret('TAVILY_API_KEY', 'tavilyApiKey', 'tavilyHint'),
      secret('FIRECRAWL_API_KEY', 'firecrawlApiKey', 'firecrawlHint'),
      secret('FAL_KEY', 'falKey', 'falHint'),
      secret('HONCHO_API_KEY', 'honchoApiKey', 'honchoHint'),
    ],
  },
  {
    title: 'constants.sectionBrowserAutomation',
    items: [
      secret('BROWSERBASE_API_KEY', 'browserbaseApiKey', 'browserbaseHint'),
      { ...secret('BROWSERBASE_PROJECT_ID', 'browserbaseProjectId', 'browserbaseProjectHint'), type: 'text' },
    ],
  },
  {
    title: 'constants.sectionVoiceStt',
    items: [secret('VOICE_TOOLS_OPENAI_KEY', 'voiceOpenaiKey', 'voiceOpenaiHint')],
  },
  {
    title: 'constants.sectionResearchTraining',
    items: [secret('TINKER_API_KEY', 'tinkerApiKey', 'tinkerHint'), secret('WANDB_API_KEY', 'wandbKey', 'wandbHint')],
  },
];
