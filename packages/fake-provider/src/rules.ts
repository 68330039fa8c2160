/** What the rules see of a request. */
export interface Turn {
  model: string;
  /** What the user said last, without what the agent runtime wrapped around it. */
  userText: string;
  /** How many tool rounds went by since then. */
  round: number;
  /** Texts of the newest tool results. */
  toolResults: string[];
  /** Names of the offered tools; a tool in a namespace is `<namespace>/<name>`. */
  tools: string[];
  stream: boolean;
  /** The client wants its history summed up, not an answer. Only Codex says so; `userText` is empty then. */
  isCompaction?: boolean;
}

/**
 * `when` is a text that occurs in the user text, a pattern, or a test of one's own. A list of steps follows the tool
 * rounds: the first answers the user's message, the second the request that brings the tool results; the last repeats.
 */
export interface Rule {
  when: string | RegExp | ((turn: Turn) => boolean);
  reply: Step | Step[] | ((turn: Turn, match: RegExpMatchArray | null) => Step | Step[]);
  /** The rule is spent after this many answers. */
  times?: number;
}

export type Step = Answer | HttpError | Silence;

export interface Answer {
  thinking?: string;
  text?: string;
  tool?: ToolCall;
  tools?: ToolCall[];
  /** Into how many pieces a text or a tool's input is cut (3). */
  pieces?: number;
  /** Pause before every piece. */
  delayMs?: number;
  /** Drops the connection after this many pieces (0: before the first). */
  cutAfter?: number;
  usage?: Partial<Usage>;
  headers?: Record<string, string>;
}

export interface HttpError {
  status: number;
  message?: string;
  headers?: Record<string, string>;
}

/** The request is accepted and never answered. */
export interface Silence {
  hang: true;
}

/** `namespace` and `custom`, the input of a tool that takes plain text, exist in the Responses API only. */
export interface ToolCall {
  name: string;
  input?: Record<string, unknown>;
  id?: string;
  namespace?: string;
  custom?: string;
}

/** Tokens, as the client is to believe them. */
export interface Usage {
  input: number;
  output: number;
  cached: number;
}

/** The rules in force, the newest first. */
export class RuleBook {
  readonly #firstRules: Rule[];
  #addedRules: Rule[] = [];
  readonly #answers = new Map<Rule, number>();

  constructor(firstRules: Rule[]) {
    this.#firstRules = firstRules;
  }

  add(rules: Rule[]): void {
    this.#addedRules = [...rules, ...this.#addedRules];
  }

  reset(): void {
    this.#addedRules = [];
    this.#answers.clear();
  }

  choose(turn: Turn): Step {
    for (const rule of [...this.#addedRules, ...this.#firstRules]) {
      const answers = this.#answers.get(rule) ?? 0;
      if (answers >= (rule.times ?? Infinity)) continue;
      const match = rule.when instanceof RegExp ? turn.userText.match(rule.when) : null;
      if (!match && !fits(rule, turn)) continue;
      this.#answers.set(rule, answers + 1);
      const reply = typeof rule.reply === 'function' ? rule.reply(turn, match) : rule.reply;
      const step = Array.isArray(reply) ? reply[Math.min(turn.round, reply.length - 1)] : reply;
      if (step) return step;
    }
    return { text: 'ok' };
  }
}

function fits({ when }: Rule, turn: Turn): boolean {
  if (typeof when === 'function') return when(turn);
  return typeof when === 'string' && turn.userText.includes(when);
}
