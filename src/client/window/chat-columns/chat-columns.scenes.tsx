import { QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useEffect, useState } from 'react'
import { INBOX_WIDTH } from '../../../shared/inbox-column.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

serveInPage({})
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { ChatColumn } = await import('./chat-column.tsx')
const { ChatTabs, ChatTabsCorner } = await import('./chat-tabs.tsx')
const { installKeyboardHome } = await import('../../kit/keyboard-focus/install-keyboard-home.ts')
const { useWindowGroupRouters } = await import('../tab-routers/use-group-tab-routers.ts')

const CHAT = '2026-10-14-plans-x1'

/** A chat between its two columns, in a window that the test resizes. */
export function Columns() {
  const [isOpen, setOpen] = useState(true)
  const [row, setRow] = useState<HTMLElement | null>(null)
  useWindowGroupRouters()
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <div className="flex h-screen bg-shell text-sm text-foreground">
            <ChatColumn bounds={INBOX_WIDTH} isOpen={isOpen} onCollapse={() => setOpen(false)}>
              <p className="p-3">Inbox</p>
            </ChatColumn>
            <div className="relative flex min-w-0 flex-1 bg-background" ref={setRow}>
              <main className="min-w-0 flex-1 p-3">
                <button onClick={() => setOpen(!isOpen)} type="button">
                  Inbox
                </button>
              </main>
              <ChatTabsCorner group={CHAT} />
              <ChatTabs group={CHAT} hasToggle row={row} />
            </div>
          </div>
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}

/** A chat in a narrow window, where the inbox covers it. */
export function Narrow() {
  const [isOpen, setOpen] = useState(false)
  useEffect(installKeyboardHome, [])
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <div className="flex h-screen bg-shell text-sm text-foreground">
        <ChatColumn bounds={INBOX_WIDTH} isOpen={isOpen} isOver onCollapse={() => setOpen(false)}>
          <aside aria-label="Inbox" className="h-full bg-shell p-3">
            <button data-entry="0" tabIndex={0} type="button">
              Spring tour
            </button>
          </aside>
        </ChatColumn>
        <main className="min-w-0 flex-1 bg-background p-3" data-app-tab-active onKeyDown={({ key }) => key === 'F2' && setOpen(!isOpen)}>
          <textarea aria-label="Reply" data-keyboard-home />
        </main>
      </div>
    </QueryClientProvider>
  )
}
