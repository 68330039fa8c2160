import type { LabelValueType } from '@zorva-agent/core';

const FACTORS = new Map([
  ['k', 1e3],
  ['m', 1e6],
  ['b', 1e9],
]);

/** Converts a label's value to the form in which it is stored. Only numbers change. */
export function normalizeValue(raw: string, valueType?: LabelValueType): string {
  return valueType === 'number' ? normalizeNumber(raw) : raw;
}

/** Converts "$45,000" to 45000 and "1.5M" to 1500000. Returns other texts unchanged. */
export function normalizeNumber(raw: string): string {
  const text = raw.replace(/^[$€£¥]/, '').replaceAll(',', '');
  const [, amount, unit = ''] = /^(-?\d+(?:\.\d*)?)\s*([kmb])$/i.exec(text) ?? [];
  const factor = FACTORS.get(unit.toLowerCase());
  if (amount !== undefined && factor !== undefined) {
    const product = Number(amount) * factor;
    return product.toFixed(Number.isInteger(product) ? 0 : 2);
  }
  const number = Number.parseFloat(text);
  return Number.isFinite(number) ? String(number) : text;
}
