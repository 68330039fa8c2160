export interface Figure {
  name: string;
  unit: string;
  ours: number;
  /** The same without anything of ours: the ratio of the two holds on any machine. */
  bare?: number;
  /** What the ratio should not exceed; without a bare figure, ours itself. */
  aim?: number;
  /** How often it was measured, such as `median of 9 starts`. */
  basis: string;
}

interface Both<Value> {
  ours: Value;
  bare: Value;
}

type Measure = () => Promise<number | number[]>;

/** Measures both sides by turns, so that a busy moment of the machine meets both. The first turn does not count. */
export async function takeTurns(turns: number, measure: Both<Measure>): Promise<Both<number[]>> {
  const results: Both<(number | number[])[]> = { ours: [], bare: [] };
  for (let turn = 0; turn <= turns; turn++) {
    results.ours.push(await measure.ours());
    results.bare.push(await measure.bare());
  }
  return { ours: results.ours.slice(1).flat(), bare: results.bare.slice(1).flat() };
}

/** The value of each side that so many percent of its samples do not exceed. */
export function percentile(percent: number, { ours, bare }: Both<number[]>): Both<number> {
  const pick = (samples: number[]) =>
    samples.toSorted((a, b) => a - b)[Math.ceil((samples.length * percent) / 100) - 1] ?? Number.NaN;
  return { ours: pick(ours), bare: pick(bare) };
}
