/*
 * Shows the archive viewer alone on a page, with a scripted answer for the one call it serves and
 * an address that is set through `window.openArchive`.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'

serveInPage({ files: { openTarget: os.handler(() => ({ appName: null, iconUrl: null, launchAppPath: null, opensUnnamed: false })) } })
/**
 * Imported here because a static import would load the viewer before the line above has run.
 */
const { ArchiveViewer } = await import('./archive-viewer.tsx')

const queries = new QueryClient()

/** An archive from an address that the test serves. */
export function Archive() {
  const [url, setUrl] = useState<string>()
  // `flushSync` renders the new address before the call returns to the test.
  Object.assign(window, { openArchive: (next: string) => flushSync(() => setUrl(next)) })
  return (
    <QueryClientProvider client={queries}>
      <div className="absolute inset-0 bg-background text-sm">
        {url && <ArchiveViewer fallback={<p>Not shown</p>} file={{ filename: 'tour.zip', hostPath: '/tour.zip', url }} />}
      </div>
    </QueryClientProvider>
  )
}
