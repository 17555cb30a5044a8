/**
 * Selects everything in the focused surface, if it is marked `data-select-surface`, including what isn't rendered yet. Returns whether
 * there was such a surface. The browser itself would select the whole window.
 */
export function selectSurface(): boolean {
  const surface = document.activeElement?.closest('[data-select-surface]')
  if (surface) getSelection()?.selectAllChildren(surface)
  return Boolean(surface)
}
