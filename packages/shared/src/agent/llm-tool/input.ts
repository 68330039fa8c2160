import * as z from 'zod';

const MAX_ATTACHMENTS = 20;

const line = z.int().min(1).optional();

const AttachmentSchema = z.union([
  z.string().describe('Simple file path'),
  z
    .object({
      path: z.string().describe('File path'),
      startLine: line.describe('First line to include (1-indexed)'),
      endLine: line.describe('Last line to include (1-indexed)'),
    })
    .describe('File path with optional line range for large files'),
]);

const OutputSchemaParam = z.looseObject({
  type: z.literal('object'),
  properties: z.record(z.string(), z.unknown()),
  required: z.array(z.string()).optional(),
});

const OutputFormat = z.enum(['summary', 'classification', 'extraction', 'analysis', 'comparison', 'validation']);

export const callLlmInput = z.looseObject({
  prompt: z.string().min(1, 'Prompt cannot be empty').describe('Instructions for Claude'),
  attachments: z
    .array(AttachmentSchema)
    .max(MAX_ATTACHMENTS)
    .optional()
    .describe('File/image paths (max 20). Use {path, startLine, endLine} for large text files.'),
  model: z.string().optional().describe('Model ID or short name (e.g., "haiku", "sonnet"). Defaults to Haiku.'),
  systemPrompt: z.string().optional().describe('Optional system prompt'),
  maxTokens: z.int().min(1).max(64_000).optional().describe('Max output tokens (1-64000). Defaults to 4096'),
  temperature: z
    .number()
    .min(0)
    .max(1)
    .optional()
    .describe('Sampling temperature 0-1. Ignored if thinking=true (forced to 1)'),
  thinking: z.boolean().optional().describe('Enable extended thinking. Incompatible with outputFormat/outputSchema'),
  thinkingBudget: z
    .int()
    .min(1024)
    .max(100_000)
    .optional()
    .describe('Token budget for thinking (1024-100000). Defaults to 10000'),
  outputFormat: OutputFormat.optional().describe('Predefined output format. Incompatible with thinking'),
  outputSchema: OutputSchemaParam.optional().describe('Custom JSON Schema. Incompatible with thinking'),
});

export type CallLlmInput = z.output<typeof callLlmInput>;
export type Attachment = z.output<typeof AttachmentSchema>;
type OutputSchema = z.output<typeof OutputSchemaParam>;

const field = (type: string, description?: string) => ({ type, ...(description && { description }) });
const list = (description?: string, type = 'string') => ({ ...field('array', description), items: { type } });
const record = (properties: OutputSchema['properties'], required = Object.keys(properties)): OutputSchema => ({
  type: 'object',
  properties,
  required,
});

export const OUTPUT_FORMATS: Record<z.output<typeof OutputFormat>, OutputSchema> = {
  summary: record(
    {
      summary: field('string', 'Concise summary'),
      key_points: list('Main points'),
      word_count: field('number', 'Approximate word count of source'),
    },
    ['summary', 'key_points'],
  ),
  classification: record({
    category: field('string', 'Primary category'),
    confidence: field('number', 'Confidence 0-1'),
    reasoning: field('string', 'Why this classification'),
  }),
  extraction: record({ items: list('Extracted items', 'object'), count: field('number', 'Number of items found') }),
  analysis: record(
    { findings: list('Key findings'), issues: list('Problems found'), recommendations: list('Suggested actions') },
    ['findings'],
  ),
  comparison: record({
    similarities: list(),
    differences: list(),
    verdict: field('string', 'Overall comparison result'),
  }),
  validation: record({
    valid: field('boolean', 'Whether input is valid'),
    errors: list('Validation errors'),
    warnings: list('Warnings'),
  }),
};

/** Throws if the options cannot be combined. */
export function checkOptions({ prompt, thinking, thinkingBudget, outputFormat, outputSchema }: CallLlmInput): void {
  if (!prompt.trim()) throw new Error('Prompt is required and cannot be empty.');
  if (thinking && (outputFormat || outputSchema)) {
    throw new Error(
      'Cannot use thinking with structured output.\n\nOptions:\n1. Remove thinking=true to use outputFormat/outputSchema\n2. Remove outputFormat/outputSchema to use thinking\n\nThese features use incompatible API modes.',
    );
  }
  if (outputFormat && outputSchema) {
    throw new Error(
      'Cannot use both outputFormat and outputSchema.\n\nOptions:\n1. Use outputFormat for predefined schemas (summary, classification, etc.)\n2. Use outputSchema for custom JSON Schema',
    );
  }
  if (thinkingBudget && !thinking) {
    throw new Error(
      'thinkingBudget requires thinking=true.\n\nAdd thinking=true to enable extended thinking, or remove thinkingBudget.',
    );
  }
}
