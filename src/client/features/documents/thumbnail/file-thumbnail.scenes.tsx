/*
 * Renders one text tile with its own query client and a theme taken from local state, and puts a
 * `show` function on `window` through which a test changes theme and version. The RPC handler and
 * the file base are set before the modules that are drawn get loaded.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { provideAppFilesBase } from '../../../../shared/app-files.ts'
import type { ResolvedTheme } from '../../../common/base/initial-theme.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

serveInPage({ files: { openTarget: os.handler(() => ({ appName: null, iconUrl: null, launchAppPath: null, opensUnnamed: false })) } })
provideAppFilesBase('https://files.test')
/**
 * These imports are dynamic because static ones would be evaluated before the two calls above.
 */
const { ThemeProviderContext } = await import('../../../common/base/theme-provider.tsx')
const { FileThumbnail, TileSection } = await import('./file-thumbnail.tsx')

const queries = new QueryClient()

/** Without a version, nothing is drawn. */
type Shown = { theme: ResolvedTheme; version?: number }

/** One text file as a tile, in the state that the test sets. */
export function Thumbnail() {
  const [{ theme, version }, setShown] = useState<Shown>({ theme: 'light' })
  // `flushSync` commits the new state before `show` returns, so the caller's next step already
  // meets the updated page.
  Object.assign(window, { show: (next: Shown) => flushSync(() => setShown(next)) })
  return (
    <QueryClientProvider client={queries}>
      <ThemeProviderContext value={{ resolvedTheme: theme, setTheme: () => {}, theme }}>
        <div className="w-80 p-4">
          <TileSection
            label="Notes"
            tiles={
              version === undefined
                ? []
                : [{ id: 'tour', content: <FileThumbnail hostPath="/desk/tour.txt" name="tour.txt" version={version} /> }]
            }
          />
          <TileSection label="Nothing" tiles={[]} />
        </div>
      </ThemeProviderContext>
    </QueryClientProvider>
  )
}
