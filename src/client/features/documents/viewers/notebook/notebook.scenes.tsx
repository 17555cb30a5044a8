/*
 * Mounts the notebook viewer on its own for browser tests, which steer it through two functions on
 * `window`: one opens an address, the other lists the file paths that links led to.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { provideAppFilesBase } from '../../../../../shared/app-files.ts'
import { type GesturesFor, OpenGesturesContext } from '../../../../kit/tools/open-gestures.ts'
import { ViewerSurface } from '../states/viewer-surface.tsx'
import { NotebookViewer } from './notebook-viewer.tsx'

provideAppFilesBase('https://files.test')
const queries = new QueryClient()

/** The paths to which the notebook's links lead. */
const linked = new Set<string>()
/**
 * The set keeps a path once, however often a link asks for its gestures. The empty handlers make
 * clicks do nothing.
 */
const noteLink: GesturesFor = (target) => {
  if (target.kind === 'path') linked.add(target.path)
  return { onClick() {}, onAuxClick() {}, onContextMenu() {} }
}
Object.assign(window, { linkedPaths: () => Array.from(linked) })

/** A notebook from an address that the test serves. */
export function Notebook() {
  const [url, setUrl] = useState<string>()
  // `flushSync` draws the new address before the call returns, so a test can rely on it having
  // been taken.
  Object.assign(window, { openNotebook: (next: string) => flushSync(() => setUrl(next)) })
  return (
    <QueryClientProvider client={queries}>
      <OpenGesturesContext value={noteLink}>
        {/* Like a window, where only what is written can be selected. */}
        <div className="absolute inset-0 bg-background text-sm select-none" data-find-surface="">
          {url && (
            <ViewerSurface fallback={<p>Not shown</p>} resetKey={url}>
              <NotebookViewer url={url} />
            </ViewerSurface>
          )}
        </div>
      </OpenGesturesContext>
    </QueryClientProvider>
  )
}
