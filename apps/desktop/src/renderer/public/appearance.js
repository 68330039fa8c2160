/* oxlint-disable zorva-agent/no-localstorage -- no module is loaded yet */

// Runs before the first paint, which a module does not: a dark window must not start light.
// The empty page that a window shows first runs it too.
// The theme provider writes both entries, and takes over once the theme is loaded.
try {
  const read = (key) => JSON.parse(localStorage.getItem(`zorva-${key}`));
  const mode = read('theme')?.mode;
  const isDarkMode = mode === 'dark' || (mode !== 'light' && matchMedia('(prefers-color-scheme: dark)').matches);
  if (isDarkMode || read('theme-forces-dark') === true) {
    document.documentElement.classList.replace('light', 'dark');
    // The browser looks at it before the styles have loaded, and shows white without it.
    document.head.append(Object.assign(document.createElement('meta'), { name: 'color-scheme', content: 'dark' }));
  }
} catch {
  // Without readable storage the page starts light.
}
