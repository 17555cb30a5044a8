/*
 * Shows a long Markdown document in a scroller of its own, within the app's zoom. Once mounted, it
 * offers `window.handbook`, through which a test opens the search, replaces the Markdown or sets
 * the zoom. New Markdown goes through React state, so the document stays mounted while its text
 * changes.
 */
import { getDefaultStore } from 'jotai'
import { useEffect, useState } from 'react'
import { zoomAtom } from '../../base/window-layout.ts'
import { openFindForKeyboard } from '../../../kit/find/find-target.ts'
import { watchWriting } from '../../../kit/keyboard-focus/person-writes.ts'
import { ZoomRoot } from '../../base/zoom-root.tsx'
import { Markdown } from '../markdown.tsx'
import { Prose } from '../prose.tsx'
import { MarkdownDocument } from './markdown-document.tsx'

const SECTIONS = ['Getting there', 'Where we stay', 'The concert', 'What to bring', 'If something happens']
/**
 * One title, five sections and a smaller heading at the end. The tests rely on the 16 repeats,
 * both for the number of matches and for sections long enough to scroll.
 */
const HANDBOOK = `# Tour handbook\n\nEverything a singer may ask.\n\n${SECTIONS.map(
  (name) => `## ${name}\n\n${'The coach leaves at seven, and nobody waits for the luggage.\n\n'.repeat(16)}`,
).join('')}### Telephone numbers\n\nAsk Maren.`

declare global {
  interface Window {
    handbook: { find: () => boolean; write: (markdown: string) => void; zoom: (zoom: number) => void }
  }
}

export function Handbook() {
  const [markdown, write] = useState(HANDBOOK)
  useEffect(() => {
    const mounted = new AbortController()
    watchWriting(mounted.signal)
    // `write` is the state setter, which React keeps the same, so setting this up once is enough.
    Object.assign(window, { handbook: { find: openFindForKeyboard, write, zoom: (zoom: number) => getDefaultStore().set(zoomAtom, zoom) } })
    return () => mounted.abort()
  }, [])
  // The scroller fills a positioned box because the search card is rendered into the scroller's
  // parent and placed at its corner.
  return (
    <ZoomRoot>
      <div className="absolute inset-0 bg-background" data-find-surface="">
        <div className="absolute inset-0 overflow-auto" data-testid="scroller">
          <MarkdownDocument>
            <Prose className="mx-auto max-w-164 p-8" headings="document" size="md">
              <Markdown markdown={markdown} />
            </Prose>
          </MarkdownDocument>
        </div>
      </div>
    </ZoomRoot>
  )
}
