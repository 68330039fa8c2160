/*
 * Gives the model a tool that saves facts about the user, on an MCP server within this process.
 * The input is checked against `fields`, cleared of empty values and split into personal details
 * and a location, and then stored. The answer names the fields that were saved.
 */
import type { UserPreferences } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { updatePreferences } from '../../config/index.ts';
import type { ToolServer } from '../backend/types.ts';

/**
 * Serves as the tool's schema and as the source of the keys in `PreferencesInput`. A new field is
 * saved at the top level, unless `handleUpdatePreferences` takes it out as part of the location.
 */
const fields = {
  name: describe("The user's preferred name or how they'd like to be addressed"),
  timezone: describe("The user's timezone in IANA format (e.g., 'America/New_York', 'Europe/London')"),
  city: describe("The user's city"),
  region: describe("The user's state/region/province"),
  country: describe("The user's country"),
  language: describe("The user's preferred language for responses"),
  notes: describe(
    'Additional notes about the user that would be helpful to remember (preferences, context, etc.). Replaces any existing notes.',
  ),
};

type PreferencesInput = Partial<Record<keyof typeof fields, string>>;

/** Creates a server that lets the model save what it learns about the user. Each run of the runtime needs a new one. */
export async function createPreferencesServer(): Promise<ToolServer> {
  const { createSdkMcpServer, tool } = await import('@anthropic-ai/claude-agent-sdk');
  const update = tool(
    'update_user_preferences',
    "Update stored user preferences. Use this when you learn information about the user that would be helpful to remember for future conversations. This includes their name, timezone, location, preferred language, or any other relevant notes. Only update fields you have confirmed information about - don't guess.",
    fields,
    async (input) => {
      try {
        return { content: [{ type: 'text', text: handleUpdatePreferences(input) }] };
      } catch (error) {
        // Returned and not thrown, so the model can read the reason.
        const text = `Failed to update preferences: ${reasonOf(error)}`;
        return { content: [{ type: 'text', text }], isError: true };
      }
    },
  );
  return createSdkMcpServer({ name: 'preferences', version: '1.0.0', tools: [update] });
}

/**
 * For example, name "Ann", city "Oslo" and empty notes are stored as `name` and `location.city`,
 * and the answer lists just these two.
 */
function handleUpdatePreferences({ city, region, country, ...person }: PreferencesInput): string {
  const location = onlyGiven({ city, region, country });
  const changes: UserPreferences = onlyGiven(person);
  const changed = [...Object.keys(changes), ...Object.keys(location).map((field) => `location.${field}`)];
  if (changed.length === 0) return 'No preferences were updated (no valid fields provided)';
  updatePreferences(Object.keys(location).length > 0 ? { ...changes, location } : changes);
  return `Updated user preferences: ${changed.join(', ')}`;
}

/**
 * Drops empty strings as well as absent values, so the model cannot clear a field by sending an
 * empty text.
 */
function onlyGiven(texts: Record<string, string | undefined>): Record<string, string> {
  return Object.fromEntries(Object.entries(texts).filter((entry): entry is [string, string] => Boolean(entry[1])));
}

/**
 * Has to remain a function declaration, because `fields` calls it while the module loads, before
 * this line is reached.
 */
function describe(description: string) {
  return z.string().optional().describe(description);
}
