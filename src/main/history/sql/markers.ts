/** `model_config` as JSON. One damaged value must not fail a query over all conversations, so it reads as empty. */
const modelConfig = (alias: string): string =>
  `CASE WHEN json_valid(${alias}.model_config) THEN ${alias}.model_config ELSE '{}' END`;

export const marked = (alias: string, marker: '_delegate_from' | '_branched_from'): string =>
  `(json_extract(${modelConfig(alias)}, '$.${marker}') IS NOT NULL)`;

/** The session is a sub-agent's work on a delegated task. */
export const delegated = (alias: string): string => marked(alias, '_delegate_from');

export const readableConfig = (alias: string): string =>
  `(${alias}.model_config IS NULL
    OR CASE WHEN json_valid(${alias}.model_config) THEN json_type(${alias}.model_config) = 'object' ELSE 0 END)`;
