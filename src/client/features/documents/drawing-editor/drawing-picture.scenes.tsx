/*
 * Renders the file viewer for a drawing whose text comes from outside React: a global `show` turns
 * each text into a blob URL, and the new URL remounts the viewer. Calls to the server are answered
 * inside the page.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

serveInPage({ files: { openTarget: os.handler(() => ({ appName: null, iconUrl: null, launchAppPath: null, opensUnnamed: false })) } })
/**
 * Imported dynamically, because static imports would run before the handler above is installed.
 */
const { FileViewer } = await import('../viewers/registry/file-viewer.tsx')
const { ThemeProviderContext } = await import('../../../common/base/theme-provider.tsx')

const queries = new QueryClient()

/** A drawing that can't be edited, with the test's content. */
export function LookedAt() {
  const [url, setUrl] = useState('')
  // `flushSync` renders before `show` returns, so the previous drawing is gone when the test
  // continues.
  Object.assign(window, { show: (text: string) => flushSync(() => setUrl(URL.createObjectURL(new Blob([text])))) })
  return (
    <QueryClientProvider client={queries}>
      <ThemeProviderContext value={{ resolvedTheme: 'light', setTheme: () => {}, theme: 'light' }}>
        <div className="fixed inset-0 bg-background">
          {url && (
            <FileViewer
              className="h-full"
              file={{ filename: 'plan.excalidraw', hostPath: '/desk/plan.excalidraw', url }}
              key={url}
              silent
            />
          )}
        </div>
      </ThemeProviderContext>
    </QueryClientProvider>
  )
}
