import type { ESTree, Plugin } from 'vite';

/**
 * Sets the debug label of every top-level atom to the atom's name. In development, also lets atoms keep their value
 * when their module changes. The changed module runs again, but gets the atoms of its first run.
 */
export function atoms(): Plugin {
  return {
    name: 'atoms',
    transform: {
      filter: { id: { include: /\.[jt]sx?(\?|$)/, exclude: /\/node_modules\// }, code: /\bjotai\b/ },
      handler(code, id) {
        const isDevelopment = this.environment.mode === 'dev';
        const file = id.replace(/\?.*/, '');
        const { body } = this.parse(code);
        const makers = importedAtomMakers(body);

        const label = (name: string) => `;${name}.debugLabel = "${name}"`;
        const keep = (name: string) =>
          `;${name} = (globalThis.keptAtoms ??= {})[${JSON.stringify(`${file}/${name}`)}] ??= ${name}`;

        // Adds text only at the end of a declaration's last line. So all lines keep their numbers, and source maps stay
        // correct.
        let result = code;
        for (const declaration of topLevelVariables(body).toReversed()) {
          const { start, end } = declaration;
          const names = declaredAtoms(declaration, makers);
          if (names.length === 0) continue;
          const declared = code.slice(start, end);
          const text = isDevelopment
            ? declared.replace(/^const/, 'let  ') + names.map((name) => label(name) + keep(name)).join('')
            : declared + names.map(label).join('');
          result = `${result.slice(0, start)}${text};${result.slice(end)}`;
        }
        return result === code ? null : { code: result, map: null };
      },
    },
  };
}

/** Returns the local names of `atom`, `atomFamily` and similar functions. */
function importedAtomMakers(body: ESTree.Program['body']): Set<string> {
  const makers = new Set<string>();
  for (const statement of body) {
    if (statement.type !== 'ImportDeclaration' || !/^jotai\b/.test(statement.source.value)) continue;
    for (const specifier of statement.specifiers) {
      if (specifier.type !== 'ImportSpecifier' || specifier.imported.type !== 'Identifier') continue;
      if (specifier.imported.name.startsWith('atom')) makers.add(specifier.local.name);
    }
  }
  return makers;
}

function topLevelVariables(body: ESTree.Program['body']): ESTree.VariableDeclaration[] {
  return body
    .map((statement) => (statement.type === 'ExportNamedDeclaration' ? statement.declaration : statement))
    .filter((statement) => statement?.type === 'VariableDeclaration');
}

function declaredAtoms({ declarations }: ESTree.VariableDeclaration, makers: Set<string>): string[] {
  return declarations.flatMap(({ id, init }) =>
    id.type === 'Identifier' &&
    init?.type === 'CallExpression' &&
    init.callee.type === 'Identifier' &&
    makers.has(init.callee.name)
      ? [id.name]
      : [],
  );
}
