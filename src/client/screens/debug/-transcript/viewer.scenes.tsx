import { os } from '@orpc/server'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const nothing = os.handler(() => null)
serveInPage({ files: { pageFoundation: nothing } })
Object.assign(globalThis, { api: { platform: 'linux', homeDir: '/home/maren', onLeaving: () => () => {} } })

/**
 * Imported only now, because static imports would run before the globals above are set.
 */
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { playScenario, SCENARIOS } = await import('../-scenarios/scenarios.ts')
const { Viewer } = await import('./viewer.tsx')
const scenario = playScenario(SCENARIOS[0])

/** The first scenario, like on its debug page. */
export const Replay = () => (
  <TooltipProvider>
    <div className="h-screen bg-background text-foreground">
      <Viewer scenario={scenario} />
    </div>
  </TooltipProvider>
)
