import { os } from '@orpc/server'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { LucideProvider } from 'lucide-react'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

const STANDINGS = [{ status: 'waiting' }, { status: 'failed' }, { status: 'working', working: true }, { unread: true }, {}]
const rows = STANDINGS.map((standing, index) => ({
  id: `2026-10-10-chat-x${index}`,
  title: `Chat ${index + 1}`,
  status: 'idle',
  working: false,
  ...standing,
}))
serveInPage({
  workspace: {
    chats: {
      live: {
        rows: os.handler(async function* () {
          yield { kind: 'snapshot', epoch: 'one', rev: 0, rows }
          await new Promise(() => {})
        }),
      },
    },
  },
})
const { QueryClientProvider } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { ChatBar } = await import('./chat-bar.tsx')

/** The bars of chats that ask, failed, are working, are done, and are unchanged. */
export const Bars = () => (
  <QueryClientProvider client={sharedQueryClient}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      {rows.map(({ id }, index) => (
        <ChatBar chatId={id as ChatId} key={id} onClose={() => {}} onOpen={() => {}} right={index * 230} />
      ))}
    </LucideProvider>
  </QueryClientProvider>
)
