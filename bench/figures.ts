export interface Figure {
  name: string;
  unit: string;
  ours: number;
  /**
   * The result of the same measurement without our code. The ratio of `ours` to `bare` is comparable between machines.
   */
  bare?: number;
  /**
   * The highest acceptable ratio of `ours` to `bare`. If there is no `bare`, the highest acceptable value of `ours`.
   */
  aim?: number;
  /** What was measured and how often, such as `median of 9 starts`. */
  basis: string;
}

interface Both<Value> {
  ours: Value;
  bare: Value;
}

type Measure = () => Promise<number | number[]>;

/**
 * Runs the two measurements alternately, so that other load on the machine affects both. Ignores the results of the
 * first round, because the first run of a program is slower.
 */
export async function takeTurns(turns: number, measure: Both<Measure>): Promise<Both<number[]>> {
  const results: Both<(number | number[])[]> = { ours: [], bare: [] };
  for (let turn = 0; turn <= turns; turn++) {
    results.ours.push(await measure.ours());
    results.bare.push(await measure.bare());
  }
  return { ours: results.ours.slice(1).flat(), bare: results.bare.slice(1).flat() };
}

export function percentile(percent: number, { ours, bare }: Both<number[]>): Both<number> {
  const pick = (samples: number[]) =>
    samples.toSorted((a, b) => a - b)[Math.ceil((samples.length * percent) / 100) - 1] ?? Number.NaN;
  return { ours: pick(ours), bare: pick(bare) };
}
