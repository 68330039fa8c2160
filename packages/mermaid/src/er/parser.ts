/*
 * Turns the lines of an entity relationship diagram into entities and relationships. An entity is
 * created when a block or a relationship first names it, and later lines share that object. A
 * block pushes a scope whose reader adds attributes to that one entity.
 */
import { checkSize } from '../text/limits.ts';
import {
  type LineReader,
  type Line,
  getOrCreate,
  NAME,
  normalizeBrTags,
  readLines,
  type Scope,
  SKIPPED_LOOKS,
  whole,
} from '../text/lines.ts';

export interface ErAttribute {
  type: string;
  name: string;
  keys: string[];
  comment: string;
}

export interface ErEntity {
  id: string;
  attributes: ErAttribute[];
}

export type ErCardinality = 'one' | 'zero-one' | 'many' | 'zero-many';

export interface ErRelationship {
  source: ErEntity;
  target: ErEntity;
  /**
   * The mark beside the source; `cardinality2` is the one beside the target.
   */
  cardinality1: ErCardinality;
  cardinality2: ErCardinality;
  label: string;
  identifying: boolean;
}

export interface ErDiagram {
  kind: 'er';
  entities: ErEntity[];
  relationships: ErRelationship[];
}

/**
 * Lists the marks in both directions, since the left one is written as a mirror image of the right
 * one. The alternatives have no group of their own, so a pattern must put them in parentheses.
 */
const MARK = String.raw`\|[|o{}]|[o{}]\||o[{}]|[{}]o`;
/**
 * `CUSTOMER ||--o{ ORDER : places` gives 'one' at CUSTOMER and 'zero-many' at ORDER.
 */
const RELATIONSHIP = whole`(${NAME}) (${MARK})(--|\.\.)(${MARK}) (${NAME}) ?:(?!::) ?(.+)`;
const ENTITY = whole`(${NAME}) ?\{`;
const ATTRIBUTE = /^([^\s"{}]+)\s([^\s"{}]+)((?:(?:\s?,\s?|\s)[PFU]K)*)(?:\s"([^"]*)")?$/i;

export function parseErDiagram(body: Line[]): ErDiagram {
  const entities = new Map<string, ErEntity>();
  const relationships: ErRelationship[] = [];
  const scopes: Scope[] = [];
  const entityOf = (id: string) => getOrCreate(entities, id, () => ({ id, attributes: [] }));

  const readers: LineReader[] = [
    [ENTITY, ([id = ''], line) => void scopes.push({ line, closer: /^\}$/, readers: [attributeOf(entityOf(id))] })],
    [
      RELATIONSHIP,
      ([from = '', left = '', line, right = '', to = '', label = '']) =>
        void relationships.push({
          source: entityOf(from),
          target: entityOf(to),
          cardinality1: parseCardinality(left),
          cardinality2: parseCardinality(right),
          label: normalizeBrTags(label.replace(/^'(.*)'$/, '$1')),
          identifying: line === '--',
        }),
    ],
    ...SKIPPED_LOOKS,
  ];
  readLines(body, readers, scopes);
  checkSize(entities.size, relationships.length);
  return { kind: 'er', entities: [...entities.values()], relationships };
}

/**
 * The reader is bound to the attribute list of one entity. For `int id pk, fk` the keys become PK
 * and FK; without keys the list is empty.
 */
function attributeOf({ attributes }: ErEntity): LineReader {
  return [
    ATTRIBUTE,
    ([type = '', name = '', keys = '', comment = '']) =>
      void attributes.push({
        type,
        name,
        keys: keys.toUpperCase().match(/\w+/g) ?? [],
        comment: normalizeBrTags(comment),
      }),
  ];
}

/**
 * A brace means many and an `o` means that zero is allowed. Their order does not matter, so `o{`
 * and `}o` give the same result.
 */
function parseCardinality(mark: string): ErCardinality {
  if (/[{}]/.test(mark)) return mark.includes('o') ? 'zero-many' : 'many';
  return mark.includes('o') ? 'zero-one' : 'one';
}
