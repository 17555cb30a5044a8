import type { Folding, Places } from '@tesselwick/shared/folding.ts'
import type { FindInGuest } from './find-in-guest.ts'

/** What is used of the browser's own viewer of PDFs. Another version of the browser may lack it. */
type PdfViewer = Element & {
  currentController?: {
    getSelectedText?(): Promise<{ selectedText: string }>
    /** Marks the first place of each text, and scrolls there. A text is written as in an address, after "#:~:text=". */
    highlightTextFragments?(fragments: string[]): void
    selectAll?(): void
    setPresentationMode?(isOn: boolean): void
  }
}

type Match = { from: number; to: number }

/**
 * Finds text in a PDF. It runs among the scripts of the browser's own viewer, which alone knows the text, and is sent there as text, so it may
 * use nothing from outside itself. Only the current match can be marked.
 */
export function findInPdf({ foldMarks, foldText, placesIn }: Folding): FindInGuest {
  const MOST = 10_000
  const ANSWERS_WITHIN_MS = 5000
  const controller = () => document.querySelector<PdfViewer>('pdf-viewer')?.currentController
  /** Read once for each time that the search is open, since a long document takes a while. */
  let read: Promise<string | undefined> | undefined
  let text = ''
  /** The whole text without case. */
  let folded = ''
  let places: Places | undefined
  let found: Match[] = []

  async function textOfAll(): Promise<string | undefined> {
    const viewer = controller()
    if (!viewer?.getSelectedText || !viewer.highlightTextFragments || !viewer.selectAll || !viewer.setPresentationMode) return undefined
    viewer.selectAll()
    const selected = viewer.getSelectedText()
    // Nothing stays selected in a presentation.
    viewer.setPresentationMode(true)
    viewer.setPresentationMode(false)
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, ANSWERS_WITHIN_MS))
    return (await Promise.race([selected, late]))?.selectedText.replace(/\s+/g, ' ')
  }

  const written = (from: number, to: number) => {
    const words = text.slice(places?.startOf(from), places?.endOf(to)).trim()
    return encodeURIComponent(words).replaceAll('-', '%2D')
  }
  /** The match with as many words before or after it as no earlier place has. */
  function fragmentOf({ from, to }: Match, isAfter: boolean): string | undefined {
    for (let length = 0; length < folded.length * 2; length = length * 2 || 1) {
      const start = isAfter || !length ? from : folded.lastIndexOf(' ', Math.max(from - length, 0)) + 1
      const next = isAfter && length ? folded.indexOf(' ', to + length) : to
      const end = next < 0 ? folded.length : next
      if (folded.indexOf(folded.slice(start, end)) !== start) continue
      const [before, after] = [written(start, from), written(to, end)]
      return `${before && `${before}-,`}${written(from, to)}${after && `,-${after}`}`
    }
    return undefined
  }

  return {
    async search(words, isCaseSensitive) {
      found = []
      const whole = await (read ??= textOfAll())
      if (!whole) {
        // It may still be loading.
        read = undefined
        return whole === undefined ? undefined : 0
      }
      if (whole !== text) {
        text = whole
        folded = foldText(whole)
        places = placesIn(whole)
      }
      const fold = isCaseSensitive ? foldMarks : foldText
      const searched = isCaseSensitive ? foldMarks(whole) : folded
      const wanted = fold(words).replace(/\s+/g, ' ')
      if (!wanted.trim()) return 0
      for (let at = searched.indexOf(wanted); at >= 0 && found.length < MOST; at = searched.indexOf(wanted, at + wanted.length))
        found.push({ from: at, to: at + wanted.length })
      return found.length
    },
    show(index) {
      const match = index === undefined ? undefined : found[index]
      // Text around a match can be that of another page, where the viewer doesn't look. Before or after it, one is of the same page.
      const fragments = match ? [fragmentOf(match, false), fragmentOf(match, true)] : []
      controller()?.highlightTextFragments?.([...new Set(fragments.filter((each) => each !== undefined))])
    },
    end() {
      controller()?.highlightTextFragments?.([])
      read = undefined
      found = []
    },
  }
}
