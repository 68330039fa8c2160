import { join } from 'node:path';
import * as z from 'zod';
import { isEntryName, readJsonFileSync } from '../utils/index.ts';
import { extractCommandNames } from './command-names.ts';
import { encodeIconToDataUrl } from './icon-encoder.ts';

const ToolIconSchema = z.object({
  id: z.string(),
  displayName: z.string(),
  /** The name of the icon's file, which is in the same folder as the list. */
  icon: z.string().refine(isEntryName),
  commands: z.array(z.string()),
});

interface ToolIconConfig {
  tools: z.infer<typeof ToolIconSchema>[];
}

/**
 * Returns the list of tool icons in a folder, without invalid entries. Returns null if the list is missing or
 * unreadable.
 */
export function loadToolIconConfig(toolIconsDir: string): ToolIconConfig | null {
  try {
    const { tools } = z
      .object({ tools: z.array(z.unknown()) })
      .parse(readJsonFileSync(join(toolIconsDir, 'tool-icons.json')));
    return { tools: tools.flatMap((tool) => ToolIconSchema.safeParse(tool).data ?? []) };
  } catch {
    // Tools are then shown without icons. The validation reports the error in the list.
    return null;
  }
}

/** Returns the icon and name of the first program in the command line that has an icon. */
export function resolveToolIcon(
  commandLine: string,
  toolIconsDir: string,
): { id: string; displayName: string; iconDataUrl: string } | undefined {
  const tools = loadToolIconConfig(toolIconsDir)?.tools ?? [];
  for (const name of new Set(extractCommandNames(commandLine))) {
    const tool = tools.find(({ commands }) => commands.includes(name));
    const iconDataUrl = tool && encodeIconToDataUrl(join(toolIconsDir, tool.icon));
    if (iconDataUrl) return { id: tool.id, displayName: tool.displayName, iconDataUrl };
  }
  return undefined;
}
