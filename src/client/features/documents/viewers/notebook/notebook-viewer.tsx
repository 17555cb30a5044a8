/*
 * Draws the notebook at an address as a toolbar above a scrolling column of cells. `useNotebook`
 * supplies the data, and a loading state stands in until there is some. The scrolling element is
 * kept in state, because the find control in the toolbar has to search and scroll the same element
 * that holds the cells. The cells themselves are mounted in runs, so the column of a long notebook
 * keeps growing after the first draw.
 */
import { startTransition, useContext, useDeferredValue, useEffect, useMemo, useState } from 'react'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../../common/files/open/scroll-open-file.ts'
import { useElement } from '../../../../kit/hooks/use-element.ts'
import { languageName } from '../../../../../shared/syntax-highlight-names.ts'
import { counted } from '../../../../kit/tools/counted.ts'
import { LinkServicesContext } from '../../../../common/links/link-services.ts'
import { LinkBaseContext } from '../../../../common/markdown/contexts.ts'
import { useTextFind } from '../../../../common/markdown/document/use-text-find.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { ViewerFindControl, ViewerToolbar, ViewerToolbarSpacer } from '../toolbar/viewer-toolbar.tsx'
import { NotebookCellView } from './notebook-cell.tsx'
import { useNotebook, type KeyedNotebook } from './use-notebook.ts'

/**
 * The link base drops the query: `/notes/a.ipynb?version=2` gives `/notes/a.ipynb`. The base
 * therefore stays the same string when only the version changes.
 */
export function NotebookViewer({ url }: { url: string }) {
  const notebook = useNotebook(url)
  const services = useContext(LinkServicesContext)
  // Loading a link's icon would tell its site that the notebook was opened.
  const quietServices = useMemo(() => ({ ...services, hideSiteIcons: true }), [services])
  // This return has to stay below the hooks, which React must call in the same order on every
  // draw.
  if (!notebook) return <FileLoading />
  return (
    <LinkServicesContext value={quietServices}>
      <LinkBaseContext value={url.replace(/\?.*/, '')}>
        <NotebookDocument notebook={notebook} />
      </LinkBaseContext>
    </LinkServicesContext>
  )
}

function NotebookDocument({ notebook }: { notebook: KeyedNotebook }) {
  // An empty notebook has no scrolling region, so `NotebookFind` has to accept null.
  const [scroller, setScroller] = useElement()
  const { cells, language } = notebook
  return (
    <div className="absolute inset-0 flex flex-col">
      <ViewerToolbar aria-label="Notebook">
        <span className="min-w-0 truncate px-1.5 tabular-nums">
          {counted(cells.length, 'cell')}
          <span className="text-muted-foreground">{`, ${languageName(language)}`}</span>
        </span>
        <ViewerToolbarSpacer />
        <NotebookFind scroller={scroller} />
      </ViewerToolbar>
      {cells.length ? (
        <div
          aria-label="Cells"
          className="@container min-h-0 flex-1 overflow-y-auto outline-none select-text focus-visible:outline-3 focus-visible:-outline-offset-3 focus-visible:outline-ring/50"
          {...{ [FILE_SCROLLER_ATTRIBUTE]: '' }}
          ref={setScroller}
          role="region"
          tabIndex={0}
        >
          <div className="mx-auto max-w-216 px-6 py-6 @max-[520px]:px-4">
            <Cells notebook={notebook} />
          </div>
        </div>
      ) : (
        <p className="m-auto p-6 text-sm text-muted-foreground">This notebook is empty.</p>
      )}
    </div>
  )
}

function NotebookFind({ scroller }: { scroller: HTMLElement | null }) {
  const { ranges: _, step, ...find } = useTextFind({ content: scroller, scroller })
  return <ViewerFindControl {...find} onStep={step} />
}

/**
 * The first cells of a long notebook are drawn at once. The others follow in runs of this many, and give way to whatever the person does.
 */
const RUN_CELLS = 40

function Cells({ notebook }: { notebook: KeyedNotebook }) {
  // The three values must come from the same deferred notebook: `keys[index]` belongs to
  // `cells[index]`, and mixing versions would pair a cell with another one's key.
  const { cells, keys, language } = useDeferredValue(notebook)
  // The count isn't reset for a new version, so a rewritten notebook doesn't shrink back to its
  // first run. With 100 cells it goes 40, 80, 120 and stops.
  const [drawn, setDrawn] = useState(RUN_CELLS)
  const isWhole = drawn >= cells.length
  useEffect(() => {
    if (isWhole) return undefined
    // The timer lets the browser handle input between runs, and the transition lets React
    // interrupt the drawing of a run. The new count then starts this effect again.
    const next = setTimeout(() => startTransition(() => setDrawn(drawn + RUN_CELLS)))
    return () => clearTimeout(next)
  }, [drawn, isWhole])
  return cells.slice(0, drawn).map((cell, index) => (
    <div className="not-first:mt-4" data-cell={cell.type} key={keys[index]}>
      <NotebookCellView cell={cell} language={language} />
    </div>
  ))
}
