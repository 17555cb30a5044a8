/**
 * Selects all that the surface with the keyboard holds, where one is marked `data-select-surface`, also what it has yet to draw.
 * Answers whether there was one: the browser takes the whole window for all.
 */
export function selectSurface(): boolean {
  const surface = document.activeElement?.closest('[data-select-surface]')
  if (surface) getSelection()?.selectAllChildren(surface)
  return Boolean(surface)
}
