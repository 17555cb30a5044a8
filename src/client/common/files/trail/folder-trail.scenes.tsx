/*
 * Draws folder trails at several widths for the browser test, with scripted answers in place of
 * the real RPC server. The globals and the handlers are set up first, and the components are
 * imported only after that.
 */
import { os } from '@orpc/server'
import { serveInPage } from '../../base/rpc/scripted-rpc.fixture.ts'

Object.assign(globalThis, { api: { homeDir: '/home/maren', platform: 'linux' } })
serveInPage({
  workspace: {
    computer: {
      places: os.handler(() => ({
        pinned: [],
        volumes: [
          { kind: 'drive', name: 'Backup disk', path: '/media/backup' },
          { kind: 'cloud', name: 'Family cloud', path: '/home/maren/Cloud' },
        ],
      })),
    },
  },
})
/**
 * Static imports would run before the code above. These wait, so that modules which read `api` or
 * connect while loading find the scripted versions.
 */
const { QueryClientProvider } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../base/rpc/query-client.ts')
const { FolderTrail } = await import('./folder-trail.tsx')

/**
 * One path for each kind of start: the home folder, a drive, a cloud folder inside home, and a
 * path in no named place.
 */
const PATHS = ['~/Documents/Choir/Tour 2027', '/media/backup/Photos/2026/Summer at the sea', '~/Cloud/Trips', '/usr/share/doc']

/**
 * Each path is drawn at three fixed widths and once wrapped. Only the 420 pixel one gets
 * `data-wide`, since React leaves out an attribute that is undefined.
 */
export const Trails = () => (
  <QueryClientProvider client={sharedQueryClient}>
    <div className="flex flex-col gap-4 bg-background p-4 text-sm">
      {PATHS.map((path) => (
        <div className="flex items-center gap-6" key={path}>
          {[420, 200, 130].map((width) => (
            <div className="flex" data-wide={width > 400 || undefined} key={width} style={{ width }}>
              <FolderTrail muteParents path={path} />
            </div>
          ))}
          <div className="w-36" data-wrapping>
            <FolderTrail path={path} wrap />
          </div>
        </div>
      ))}
    </div>
  </QueryClientProvider>
)
