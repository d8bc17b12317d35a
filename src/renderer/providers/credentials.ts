/** One credential in the engine's `.env`, as the user fills it in. */
export interface CredentialField {
  /**
   * The variable's name as it stands in `.env`, such as "GROQ_API_KEY".
   */
  key: string;
  /**
   * A translation key, not text to show as it is: "constants.groqApiKey".
   */
  label: string;
  /**
   * A translation key as well, with the same prefix as the label.
   */
  hint: string;
  /** Passwords are masked. */
  type: 'password' | 'text';
}

/**
 * Nothing in a section but its title tells what it is for, and the first one is known by its
 * place. A new section therefore goes after it, and a credential of a model provider goes into it.
 */
export interface CredentialSection {
  /**
   * Written out with its "constants." prefix, unlike the names handed to `secret`, which adds the
   * prefix itself.
   */
  title: string;
  /**
   * Read-only for the type checker alone; the arrays aren't frozen, and everyone who imports them
   * shares the same ones.
   */
  items: readonly CredentialField[];
}

/**
 * Makes a masked field out of bare names: 'FAL_KEY', 'falKey' and 'falHint' give the label
 * "constants.falKey" and the hint "constants.falHint", while the key stays unchanged. A value that
 * may be seen spreads the result and sets `type` to 'text' after it, as the Browserbase project
 * does; set before the spread, it would be overwritten by 'password'.
 */
const secret = (key: string, label: string, hint: string): CredentialField => ({
  key,
  label: `constants.${label}`,
  hint: `constants.${hint}`,
  type: 'password',
});

/** The engine's credentials by what they are for. The first section's belong to model providers. */
export const SETTINGS_SECTIONS: readonly CredentialSection[] = [
  {
    title: 'constants.sectionLlmProviders',
    items: [
      secret('OPENROUTER_API_KEY', 'openrouterApiKey', 'openrouterHint'),
      secret('OPENAI_API_KEY', 'openaiApiKey', 'openaiHint'),
      secret('OLLAMA_API_KEY', 'ollamaCloudApiKey', 'ollamaCloudHint'),
      secret('AIMLAPI_API_KEY', 'aimlapiApiKey', 'aimlapiHint'),
      secret('ANTHROPIC_API_KEY', 'anthropicApiKey', 'anthropicHint'),
      secret('GROQ_API_KEY', 'groqApiKey', 'groqHint'),
      secret('GLM_API_KEY', 'glmApiKey', 'glmHint'),
      secret('KIMI_API_KEY', 'kimiApiKey', 'kimiHint'),
      secret('DASHSCOPE_API_KEY', 'dashscopeApiKey', 'dashscopeHint'),
      secret('MINIMAX_API_KEY', 'minimaxApiKey', 'minimaxHint'),
      secret('MINIMAX_CN_API_KEY', 'minimaxCnApiKey', 'minimaxCnHint'),
      secret('OPENCODE_ZEN_API_KEY', 'opencodeZenApiKey', 'opencodeZenHint'),
      secret('OPENCODE_GO_API_KEY', 'opencodeGoApiKey', 'opencodeGoHint'),
      secret('HF_TOKEN', 'hfToken', 'hfHint'),
      secret('DEEPSEEK_API_KEY', 'deepseekApiKey', 'deepseekHint'),
      secret('TOGETHER_API_KEY', 'togetherApiKey', 'togetherHint'),
      secret('FIREWORKS_API_KEY', 'fireworksApiKey', 'fireworksHint'),
      secret('CEREBRAS_API_KEY', 'cerebrasApiKey', 'cerebrasHint'),
      secret('ATLASCLOUD_API_KEY', 'atlascloudApiKey', 'atlascloudHint'),
      secret('MISTRAL_API_KEY', 'mistralApiKey', 'mistralHint'),
      secret('PERPLEXITY_API_KEY', 'perplexityApiKey', 'perplexityHint'),
      secret('NVIDIA_API_KEY', 'nvidiaApiKey', 'nvidiaHint'),
      secret('CUSTOM_API_KEY', 'customApiKey', 'customHint'),
      secret('GOOGLE_API_KEY', 'googleApiKey', 'googleHint'),
      secret('XAI_API_KEY', 'xaiApiKey', 'xaiHint'),
      secret('XIAOMI_API_KEY', 'xiaomiApiKey', 'xiaomiHint'),
    ],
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
