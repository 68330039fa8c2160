// @ts-check

/**
 * Types for rules. They are derived from the linter's rule tester, because the linter does not export them directly.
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
 * Whether the node has the form `anything.name`, with one of these names.
 *
 * @param {Node} node
 * @param {string[]} names
 * @returns {node is Extract<Node, { type: 'MemberExpression' }>}
 */
export function isMember(node, ...names) {
  return node.type === 'MemberExpression' && isIdentifier(node.property, ...names);
}
