import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { PermissionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'
import { TooltipProvider } from '../../../../kit/ui/tooltip.tsx'

serveInPage({})
const { DockedCard } = await import('../composer-dock/composer-dock.tsx')
const { PermissionAskCard } = await import('./permission-ask-card.tsx')

const REASON = 'I need the folder with your papers to sort them by month and by place, and to find those that are there twice. '
const at = new Date()
const ask: PermissionAsk = {
  answerable: true,
  askedAt: at,
  askers: [{ at, reason: REASON.repeat(4), sessionId: StoreId.newSessionId() }],
  computer: 'this computer',
  device: newDeviceId(),
  here: true,
  id: 'ask',
  kind: 'folder',
  status: 'open',
  target: '/home/maren/Documents/Choir',
}

const client = new QueryClient()
/** The test sets the height of the chat around it. */
export const FolderAsk = () => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <div className="w-96 p-4">
        <DockedCard count={1}>
          <PermissionAskCard ask={ask} chatId={ChatIdSchema.parse('no-chat')} />
        </DockedCard>
      </div>
    </TooltipProvider>
  </QueryClientProvider>
)
