import { steppedZoom } from '../../../../shared/zoom.ts'

export type Direction = 'back' | 'forward'
/** The chords that may mean a page of the web. */
export type PageChord = Direction | 'printPage' | 'reloadPage' | 'zoomIn' | 'zoomOut' | 'zoomReset'

/** What shows a page. It is absent while the page is unloaded. */
export type PageGuest = { print: () => void; reload: () => void; zoom: () => number; setZoom: (factor: number) => void }
type KeyboardPage = { step: (direction: Direction) => void; guest?: PageGuest }

export const PAGE_ZOOM = { min: 0.25, max: 5 } as const

let find: () => KeyboardPage | undefined = () => undefined

/** The window's browser tells here which of its pages has the keyboard. */
export function providePageWithKeyboard(given: () => KeyboardPage | undefined): void {
  find = given
}

/** Does a chord to the page that has the keyboard. False when it means no page: the window's own meaning stands then. */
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
      guest.setZoom(steppedZoom({ direction: chord === 'zoomIn' ? 'in' : 'out', factor: guest.zoom(), ...PAGE_ZOOM }))
      return true
  }
}
