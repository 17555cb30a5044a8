/*
 * Runs the real video and audio players in a page whose RPC calls are answered by the handlers
 * below. Players and Tab are two separate scenes that share one query client. Code outside React
 * drives them through window: `players` sets the sources and toggles playback, and `tab` moves
 * through an in-memory history whose address picks the file.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { createMemoryHistory, createRootRoute, createRouter, RouterProvider, useLocation } from '@tanstack/react-router'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'

/**
 * Collects storyboard requests and player errors in the order they happen. Nothing empties it
 * between calls to `show`.
 */
const asked: string[] = []
/**
 * All four frames fit in the first of six columns' single row, so storyboardTrack places them at x
 * = 0, 192, 384 and 576.
 */
const plan = { columns: 6, count: 4, frameHeight: 108, frameWidth: 192, interval: 1, modifiedAt: 1, rows: 1 }
serveInPage({
  files: {
    probeMedia: os.handler(() => ({ picture: false })),
    storyboard: os.handler(() => {
      asked.push('storyboard')
      return plan
    }),
  },
  workspace: {
    computer: {
      live: {
        list: os.handler(async function* () {
          // An empty listing leaves the video no captions file to find beside it.
          yield { kind: 'snapshot', folder: { kind: 'listing', entries: [], folder: { display: '/films', path: '/films' }, total: 0 } }
        }),
      },
    },
  },
})
/**
 * Static imports run before any other code of a module, so these are dynamic to load after the
 * handlers are registered.
 */
const { AudioPlayer, VideoPlayer } = await import('./players.tsx')
const { togglePlayerIn } = await import('../../../../kit/tools/media-players.ts')

type Shown = { film: string; song: string }
const queries = new QueryClient()

/** A video above an audio player, at the test's addresses. */
export function Players() {
  const [shown, setShown] = useState<Shown>()
  // The flush puts the players in the page before `show` returns. Calling it without an argument
  // unmounts both.
  const show = (next?: Shown) => flushSync(() => setShown(next))
  Object.assign(window, { players: { asked, show, toggle: () => togglePlayerIn(document.body) } })
  return (
    <QueryClientProvider client={queries}>
      <div className="@container relative h-90 bg-background">
        {shown && (
          <VideoPlayer
            autoPlay={false}
            hostPath="/films/tour.webm"
            isOwnPlace={false}
            onError={() => asked.push('error')}
            src={shown.film}
          />
        )}
      </div>
      <div className="@container relative h-60 bg-background">
        {shown && (
          <AudioPlayer
            autoPlay={false}
            hostPath="/films/alto.wav"
            isOwnPlace
            name="Second alto.wav"
            onError={() => asked.push('error')}
            src={shown.song}
          />
        )}
      </div>
    </QueryClientProvider>
  )
}

type Search = { file?: string; song?: string }

/**
 * The root is the only route, so other paths reach the same component as not found.
 */
const router = createRouter({
  history: createMemoryHistory({ initialEntries: ['/'] }),
  routeTree: createRootRoute({ component: Visited, notFoundComponent: Visited }),
})
const { history } = router
Object.assign(window, {
  tab: { back: () => history.back(), push: (href: string) => history.push(href), replace: (href: string) => history.replace(href) },
})

/** A tab that plays the file of its address. */
export const Tab = () => <RouterProvider router={router} />

/**
 * The key gives each file a new player, while a change of `song` alone gives the mounted one
 * another source.
 */
function Visited() {
  const { file, song } = useLocation().search as Search
  return (
    <QueryClientProvider client={queries}>
      <output>{file ?? 'No file'}</output>
      {file !== undefined && song !== undefined && (
        <AudioPlayer autoPlay hostPath={file} isOwnPlace key={file} name={file} onError={() => undefined} src={song} />
      )}
    </QueryClientProvider>
  )
}
