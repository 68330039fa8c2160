import type { Point } from '../layout/geometry.ts';

/** Finished SVG. This type distinguishes it from plain strings, which still have to be escaped. */
export interface Markup {
  readonly svg: string;
}

export type Attributes = Record<string, string | number | boolean | undefined>;
export type Child = Markup | string | false | undefined;

/** All markup is created here, so that every value and every text is escaped. */
export function element(name: string, attributes: Attributes, ...children: Child[]): Markup {
  let svg = `<${name}`;
  for (const key in attributes) {
    const value = attributes[key];
    if (value !== undefined) svg += ` ${key}="${typeof value === 'number' ? short(value) : escapeXml(String(value))}"`;
  }
  svg += '>';
  for (const child of children) if (child) svg += typeof child === 'string' ? escapeXml(child) : child.svg;
  return { svg: `${svg}</${name}>` };
}

export function pointList(points: Point[]): string {
  return points.map(({ x, y }) => `${short(x)},${short(y)}`).join(' ');
}

function short(value: number): number {
  return Math.round(value * 100) / 100;
}

function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
