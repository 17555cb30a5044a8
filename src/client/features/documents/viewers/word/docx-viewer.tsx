import { canRenderFont, setGoogleFontsEnabled } from '@eigenpal/docx-editor-core'
import { DocxEditor, type DocxEditorRef } from '@eigenpal/docx-editor-react'
import '@eigenpal/docx-editor-react/styles.css'
import { foldText, placesIn } from '@tesselwick/shared/folding.ts'
import { useCallback, useContext, useEffect, useLayoutEffect, useRef, useState, type CSSProperties } from 'react'
import type { Node } from 'prosemirror-model'
import { readOfficePackage } from '../../../../common/files/archive-member-edits.ts'
import { useFindHighlights } from '../../../../kit/find/find-highlights.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { ShownOnlyContext } from '../states/shown-only-context.ts'
import { WholeDocument } from '../states/whole-document.tsx'
import { GUTTER, MAX_FIT_ZOOM, useFitWidth } from '../toolbar/use-fit-width.ts'
import { useReading, useReadPlace, type Reading } from '../toolbar/use-read-place.ts'
import { useVisiblePage } from '../toolbar/use-visible-page.ts'
import { ViewerFindControl, ViewerPageControl, ViewerRailToggle, ViewerToolbar, ViewerToolbarSpacer } from '../toolbar/viewer-toolbar.tsx'
import { ViewerZoomControl } from '../../../../common/pictures/zoom-controls.tsx'
import { DocxThumbnailRail } from './docx-thumbnail-rail.tsx'
import './docx-viewer.css'
import { withAllNotes } from './all-notes.ts'
import { substituteFonts } from './substitute-fonts.ts'
import { spaceTables } from './table-spacing.ts'
import { useDrawnPages } from './use-drawn-pages.ts'
import { usePageLinks } from './use-page-links.ts'
import { documentPositionAt, usePageText } from './use-page-text.ts'

// Use only this computer's fonts. Otherwise the component would request missing ones from a public server.
setGoogleFontsEnabled(false)

/** A page that would be smaller than this is hard to read, so its empty margins may be out of view. */
const MIN_WHOLE_PAGE_ZOOM = 0.75
/**
 * After each drawing, the component scrolls the text back to where it was, and once more a frame later. It draws the pages, and again once their
 * zoom is known. Until that is over, the pages are hidden and can't be scrolled, because the place would be lost.
 */
const HIDDEN_FRAMES = 2
/** The component's column of cards for comments and tracked changes, with its gap. Its width doesn't change with the zoom. */
const CARDS = '.docx-unified-sidebar'
const CARDS_WIDTH = 352

export function DocxViewer({ url }: { url: string }) {
  const reading = useReading()
  return (
    <WholeDocument drawn="[data-page-number]" kind="docx-file" read={readWordFile} url={url}>
      {(file) => <DocxPages reading={reading} {...file} />}
    </WholeDocument>
  )
}

async function readWordFile(url: string, signal: AbortSignal): Promise<WordFile> {
  let hasCards = false
  const { bytes } = await readOfficePackage({
    async edit(parts) {
      const notes = await withAllNotes(parts)
      hasCards = notes.hasCards
      const changed = new Map(notes.changed)
      const now = { ...parts, read: async (name: string) => changed.get(name) ?? parts.read(name) }
      for (const [name, text] of await spaceTables(now)) changed.set(name, text)
      for (const [name, text] of await substituteFonts(now, canRenderFont)) changed.set(name, text)
      return changed
    },
    mainPart: /^word\/document\d*\.xml$/,
    signal,
    url,
  })
  return { hasCards, source: bytes }
}

type WordFile = {
  /** Whether cards of comments and tracked changes will be beside the pages. Their room is kept from the start, because pages that change
   * their size once they are drawn also scroll. */
  hasCards: boolean
  source: Uint8Array<ArrayBuffer>
}

function DocxPages({ hasCards, reading, source }: WordFile & { reading: Reading }) {
  const { chosenZoom, isRailOpen, place, setChosenZoom, setRailOpen } = reading
  const editor = useRef<DocxEditorRef>(null)
  const [host, setHost] = useState<HTMLElement | null>(null)
  const [failure, setFailure] = useState<Error>()
  const [words, setWords] = useState('')
  const [step, setStep] = useState(0)
  const { contentWidth, hasWiderPages, pageCount, pageWidth, scroller } = useDrawnPages(host, () =>
    editor.current?.getEditorRef()?.getLayout(),
  )
  const cardsWidth = hasCards ? CARDS_WIDTH : 0
  const tellShownOnly = useContext(ShownOnlyContext)
  // The attribute holds the page's number, not its index.
  const page = useVisiblePage({ pageIndexAttribute: 'data-page-number', scrollElement: scroller }) - 1
  const pageZoom = Math.min(useFitWidth({ beside: cardsWidth, container: scroller, pageWidth }), MAX_FIT_ZOOM)
  const contentZoom = Math.min(useFitWidth({ container: scroller, pageWidth: contentWidth }), MIN_WHOLE_PAGE_ZOOM)
  const isContentFit = chosenZoom === undefined && contentZoom > pageZoom
  const zoom = chosenZoom ?? Math.max(pageZoom, contentZoom)
  useLayoutEffect(() => editor.current?.setZoom(zoom), [zoom])
  const [framesFitted, setFramesFitted] = useState(0)
  const isFitted = framesFitted >= HIDDEN_FRAMES
  useEffect(() => {
    if (!pageCount || isFitted) return undefined
    const frame = requestAnimationFrame(() => setFramesFitted(framesFitted + 1))
    return () => cancelAnimationFrame(frame)
  }, [framesFitted, isFitted, pageCount])
  usePageText(host, () => editor.current?.getEditorRef()?.getView())
  usePageLinks(host, () => editor.current?.getEditorRef())
  useReadPlace({ numberAttribute: 'data-page-number', place, scroller: isFitted ? scroller : null, zoom })
  const [matches, setMatches] = useState<readonly DocumentMatch[]>([])
  const matchStart = matches[step]?.from
  const isShown = useCallback(
    ({ startContainer, startOffset }: StaticRange) =>
      matchStart !== undefined && documentPositionAt(startContainer, startOffset) === matchStart,
    [matchStart],
  )
  useFindHighlights(scroller, words.trim(), isShown)
  if (failure) throw failure

  const show = (next: number, among = matches) => {
    const index = among.length ? (next + among.length) % among.length : 0
    setStep(index)
    const match = among[index]
    if (match) editor.current?.highlightRange(match.from, match.to)
  }
  return (
    <div className="flex size-full flex-col">
      <ViewerToolbar>
        <ViewerRailToggle onToggle={() => setRailOpen(!isRailOpen)} open={isRailOpen} />
        <ViewerPageControl count={isFitted ? pageCount : 0} page={Math.max(1, page)} />
        <ViewerToolbarSpacer />
        <ViewerZoomControl
          isFit={chosenZoom === undefined}
          onFit={() => setChosenZoom(undefined)}
          onZoomChange={setChosenZoom}
          zoom={zoom}
        />
        <ViewerFindControl
          found={!words.trim() ? '' : matches.length ? `${step + 1} of ${matches.length}` : 'No matches'}
          hasMatches={matches.length > 0}
          onStep={(isForward) => show(step + (isForward ? 1 : -1))}
          onWords={(next) => {
            const text = editor.current?.getEditorRef()?.getState()?.doc
            const found = next.trim() && text ? findInDocument(text, next.trim()) : []
            setWords(next)
            setMatches(found)
            show(0, found)
          }}
          words={words}
        />
      </ViewerToolbar>
      <div className="flex min-h-0 flex-1 bg-shell" data-ground="shell">
        {isRailOpen && (
          <DocxThumbnailRail
            currentPage={Math.max(1, page)}
            onSelect={(index) => editor.current?.scrollToPage(index + 1)}
            pageCount={pageCount}
            pages={host}
          />
        )}
        <div
          className="relative min-w-0 flex-1 overflow-hidden select-text dark:[&_.layout-page]:brightness-[0.88]"
          data-is-cut={isContentFit && !hasCards && !hasWiderPages ? '' : undefined}
          data-is-fitted={isFitted ? '' : undefined}
          data-slot="docx-pages"
          onClickCapture={({ target }) => target instanceof Element && target.closest(CARDS) && tellShownOnly()}
          ref={setHost}
          style={
            {
              '--cards-width': `${cardsWidth}px`,
              '--pages-width': `${pageWidth * zoom + GUTTER}px`,
              '--pages-zoom': zoom,
              '--seen-width': `${(isContentFit ? contentWidth : pageWidth) * zoom + GUTTER}px`,
            } as CSSProperties
          }
        >
          <DocxEditor
            className="size-full"
            colorMode="light"
            commentsSidebarOpen
            disableFindReplaceShortcuts
            documentBuffer={source}
            loadingIndicator={<FileLoading />}
            mode="viewing"
            onError={setFailure}
            readOnly
            ref={editor}
            showFileOpen={false}
            showOutlineButton={false}
            showToolbar={false}
            showZoomControl={false}
          />
        </div>
      </div>
    </div>
  )
}

type DocumentMatch = { from: number; to: number }

/**
 * Finds all places with these words in a document, even on pages that aren't drawn. Searches each paragraph as one text,
 * however many styles it has.
 */
function findInDocument(document: Node, words: string): DocumentMatch[] {
  const wanted = foldText(words)
  const matches: DocumentMatch[] = []
  document.descendants((block, start) => {
    if (!block.isTextblock) return true
    let text = ''
    const positions: number[] = []
    block.descendants((node, offset) => {
      for (let index = 0; index < (node.text?.length ?? 0); index++) positions.push(start + 1 + offset + index)
      text += node.text ?? ''
    })
    const searched = foldText(text)
    const { endOf, startOf } = placesIn(text)
    for (let at = wanted ? searched.indexOf(wanted) : -1; at >= 0; at = searched.indexOf(wanted, at + wanted.length)) {
      matches.push({ from: positions[startOf(at)]!, to: positions[endOf(at + wanted.length) - 1]! + 1 })
    }
    return false
  })
  return matches
}
