/*
 * Searches the input schemas of tools for property names that the pattern refuses, and words the
 * result as one message. The search calls itself for each nested schema and passes down the path
 * so far. Its findings then get the tool's name, which the message uses to list each affected tool
 * once.
 */
import { isRecord } from '@zorva-agent/core/utils';

/**
 * The property names that the model's API allows in the input of a tool. If a tool has another property name, the API
 * refuses the whole request.
 */
export const ANTHROPIC_PROPERTY_NAME_PATTERN = /^[a-zA-Z0-9_.-]{1,64}$/;

export interface InvalidProperty {
  toolName: string;
  propertyPath: string;
  propertyKey: string;
}

export function findInvalidToolProperties(tools: { name: string; inputSchema: unknown }[]): InvalidProperty[] {
  return tools.flatMap(({ name, inputSchema }) =>
    findInvalidProperties(inputSchema).map(({ path, key }) => ({
      toolName: name,
      propertyPath: path,
      propertyKey: key,
    })),
  );
}

export function describeInvalidProperties(properties: InvalidProperty[]): string {
  const tools = [...new Set(properties.map(({ toolName }) => toolName))];
  return `Server has ${properties.length} invalid property name(s) in ${tools.length} tool(s): ${tools.join(', ')}. Property names must match ${ANTHROPIC_PROPERTY_NAME_PATTERN.source}`;
}

/**
 * Follows `properties`, `items` and `additionalProperties`; a value that is no record, such as
 * `additionalProperties: false`, ends the branch. A refused name is still searched below. For
 * example, "a b" inside the items of `list` gives the path `list[].a b` and the key `a b`.
 */
function findInvalidProperties(schema: unknown, path = ''): { path: string; key: string }[] {
  if (!isRecord(schema)) return [];
  const below = (name: string) => (path ? `${path}.${name}` : name);
  return [
    ...Object.entries(isRecord(schema.properties) ? schema.properties : {}).flatMap(([key, property]) => [
      ...(ANTHROPIC_PROPERTY_NAME_PATTERN.test(key) ? [] : [{ path: below(key), key }]),
      ...findInvalidProperties(property, below(key)),
    ]),
    ...findInvalidProperties(schema.items, `${path}[]`),
    ...findInvalidProperties(schema.additionalProperties, below('<additionalProperties>')),
  ];
}
