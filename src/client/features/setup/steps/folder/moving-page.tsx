import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'

type MovingPageProps = {
  how: 'move' | 'open'
  hasChats: boolean
  /** Set if a workspace is already running, so that the app has to restart. */
  restarts: boolean
  /** Set if the app can't restart by itself. */
  waitsForStart?: boolean
}

/** Shown while the folder is being created, moved or opened. */
export function MovingPage({ hasChats, how, restarts, waitsForStart = false }: MovingPageProps) {
  if (waitsForStart) {
    return (
      <SetupPage
        align="center"
        footer={<SetupFooter next="none" />}
        subtitle="Quit Tesselwick and open it again to continue."
        title="Your folder is ready"
      >
        <Button
          className="self-center px-4.5"
          data-way-on
          onClick={() => void rpcClient.appCommands.quit.call()}
          type="button"
          variant="brand"
        >
          Quit Tesselwick
        </Button>
      </SetupPage>
    )
  }
  const title = how === 'open' ? 'Opening your folder' : hasChats ? 'Setting up the new Tesselwick' : 'Setting up your folder'
  const restart = how === 'open' ? 'Tesselwick will restart to open it' : 'Tesselwick will restart to finish'
  return (
    <SetupPage
      align="center"
      footer={<SetupFooter next="none" />}
      hero={<Spinner className="size-7 text-muted-foreground" />}
      subtitle={restarts && restart}
      title={title}
    />
  )
}
