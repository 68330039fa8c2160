// @ts-check

/**
 * The linter exports its rule tester only; the types of a rule are taken from there.
 *
 * @typedef {Parameters<import('oxlint/plugins-dev').RuleTester['run']>[1]} Rule
 * @typedef {{ meta: { name: string }, rules: Record<string, Rule> }} Plugin
 * @typedef {ReturnType<NonNullable<Rule['create']>>} Visitors
 * @typedef {Parameters<NonNullable<Visitors['CallExpression']>>[0]['parent']} Node
 */

/**
 * @param {Node | null} node
 * @param {string[]} names
 * @returns {node is Extract<Node, { type: 'Identifier' }>}
 */
export function isIdentifier(node, ...names) {
  return node?.type === 'Identifier' && names.includes(node.name);
}

/**
 * `anything.name`, for one of the names.
 *
 * @param {Node} node
 * @param {string[]} names
 * @returns {node is Extract<Node, { type: 'MemberExpression' }>}
 */
export function isMember(node, ...names) {
  return node.type === 'MemberExpression' && isIdentifier(node.property, ...names);
}
