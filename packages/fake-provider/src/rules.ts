/** The data of a request that the rules can use. */
export interface Turn {
  model: string;
  /** The user's latest text, without the texts that the agent runtime added. */
  userText: string;
  /**
   * How many times the model has called tools since the user's latest text. Several calls in one answer count as one.
   */
  round: number;
  /** The texts of the latest tool results. */
  toolResults: string[];
  /** The names of the available tools. A tool in a namespace is `<namespace>/<name>`. */
  tools: string[];
  stream: boolean;
  /**
   * True if the client wants a summary of its history instead of an answer. Only Codex asks for this. `userText` is
   * then empty.
   */
  isCompaction?: boolean;
}

/**
 * `when` is a string that the user's text must contain, a pattern, or a function. `reply` may be a list of steps. The
 * first step answers the user's message, and each later step answers the next tool results. The last step is repeated.
 */
export interface Rule {
  when: string | RegExp | ((turn: Turn) => boolean);
  reply: Step | Step[] | ((turn: Turn, match: RegExpMatchArray | null) => Step | Step[]);
  /** The rule is ignored after this many answers. */
  times?: number;
}

export type Step = Answer | HttpError | Silence;

export interface Answer {
  thinking?: string;
  text?: string;
  tool?: ToolCall;
  tools?: ToolCall[];
  /** The number of pieces that a text or a tool's input is cut into. The default is 3. */
  pieces?: number;
  /** The pause before each piece. */
  delayMs?: number;
  /** Closes the connection after this many pieces. With 0, it closes before the first piece. */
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

/**
 * `namespace` and `custom` exist only in the Responses API. A tool that takes plain text receives it in `custom`,
 * instead of `input`.
 */
export interface ToolCall {
  name: string;
  input?: Record<string, unknown>;
  id?: string;
  namespace?: string;
  custom?: string;
}

/** The numbers of tokens that are reported to the client. */
export interface Usage {
  input: number;
  output: number;
  cached: number;
}

/** The active rules, the newest first. */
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
