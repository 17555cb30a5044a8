export type Direction = 'back' | 'forward'
/** The shortcuts that can apply to a web page. */
export type PageChord = Direction | 'printPage' | 'reloadPage' | 'zoomIn' | 'zoomOut' | 'zoomReset'

/** The live page. Undefined while the page is unloaded. */
export type PageGuest = {
  print: () => void
  reload: () => void
  setZoom: (factor: number) => void
  stepZoom: (direction: 'in' | 'out') => void
}
type KeyboardPage = { step: (direction: Direction) => void; guest?: PageGuest }

let find: () => KeyboardPage | undefined = () => undefined

/** Called by the window's browser to provide the page that has the focus. */
export function providePageWithKeyboard(given: () => KeyboardPage | undefined): void {
  find = given
}

/**
 * Applies a shortcut to the web page that has the focus. Returns false if there is none, and the window then handles the shortcut itself.
 */
export function runPageChord(chord: PageChord): boolean {
  const page = find()
  if (!page) return false
  if (chord === 'back' || chord === 'forward') {
    page.step(chord)
    return true
  }
  const { guest } = page
  if (!guest) return false
  switch (chord) {
    case 'printPage':
      guest.print()
      return true
    case 'reloadPage':
      guest.reload()
      return true
    case 'zoomReset':
      guest.setZoom(1)
      return true
    case 'zoomIn':
    case 'zoomOut':
      guest.stepZoom(chord === 'zoomIn' ? 'in' : 'out')
      return true
  }
}
