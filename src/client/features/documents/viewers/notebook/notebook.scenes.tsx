import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { provideAppFilesBase } from '../../../../../shared/app-files.ts'
import { ViewerSurface } from '../states/viewer-surface.tsx'
import { NotebookViewer } from './notebook-viewer.tsx'

provideAppFilesBase('https://files.test')
const queries = new QueryClient()

/** A notebook from an address that the test serves. */
export function Notebook() {
  const [url, setUrl] = useState<string>()
  Object.assign(window, { openNotebook: (next: string) => flushSync(() => setUrl(next)) })
  return (
    <QueryClientProvider client={queries}>
      {/* Like a window, where only what is written can be selected. */}
      <div className="absolute inset-0 bg-background text-sm select-none" data-find-surface="">
        {url && (
          <ViewerSurface fallback={<p>Not shown</p>} resetKey={url}>
            <NotebookViewer url={url} />
          </ViewerSurface>
        )}
      </div>
    </QueryClientProvider>
  )
}
