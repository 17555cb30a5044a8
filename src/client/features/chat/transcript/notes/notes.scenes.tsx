/*
 * Draws one short chat that holds the notes of this folder, without a real server. Scripted
 * handlers answer the queries, a context supplies the undo results, and the transcript itself is
 * the one that the app uses. The order matters: the handlers are installed first, then the
 * components are imported, then the messages are built and shown.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { createSession, note, text, transcriptOf } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'
import { Toaster } from '../../../../kit/ui/toast/index.ts'
import { TooltipProvider } from '../../../../kit/ui/tooltip.tsx'
import type { CardAddress } from '../turn/turn-pieces.ts'

const trips = { id: 'trips', name: 'Trips by train', color: 'moss', created: 1, folder: '/home/maren/Tesselwick/Projects/Trips by train' }
/**
 * Sends one value and then waits for the abort signal, so that a live query stays open instead of
 * ending after its first answer.
 */
const stream = <Value,>(value: Value) =>
  os.handler(async function* ({ signal }) {
    yield value
    await new Promise((resolve) => signal?.addEventListener('abort', resolve))
  })
// This runs before the components load only because they are imported dynamically below. Static
// imports would be evaluated before any statement of this module.
serveInPage({
  workspace: {
    memories: {
      live: { list: stream({ dir: '/home/maren/Tesselwick/Memory', memories: [{ name: 'trains', at: 1, text: 'Takes trains' }] }) },
    },
    projects: { list: os.handler(() => [trips]) },
  },
})
const { Transcript } = await import('../turn/transcript.tsx')
const { TurnPiecesContext } = await import('../turn/turn-pieces.ts')
const { ProjectName } = await import('./project-name.tsx')
const { MessageScroller, MessageScrollerContent, MessageScrollerProvider, MessageScrollerViewport } =
  await import('../message-scroller/index.ts')

/** Nothing is left to undo for a card about chats, but something is for one about memories. */
async function undoCard({ cardOf }: CardAddress) {
  // The result depends only on the kind of card. The project has 2 undone and 0 skipped, which
  // reads as fully put back; the memory has 1 of each, which reads as put back in part.
  return {
    chat: { undone: 0, skipped: 2 },
    project: { undone: 2, skipped: 0 },
    memory: { undone: 1, skipped: 1 },
    instructions: { undone: 1, skipped: 0 },
  }[cardOf]
}

const client = new QueryClient()
/**
 * Provides what the transcript expects around it: the query client, tooltips, toasts, and the
 * context through which cards reach the scripted undo.
 */
const Surroundings = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <TurnPiecesContext value={{ ProjectName, undoCard }}>{children}</TurnPiecesContext>
      <Toaster />
    </TooltipProvider>
  </QueryClientProvider>
)

const folder = (path: string) => ({ path, agentPath: path })
const chat = '2026-05-04-choir-x7'
/**
 * Builds five messages, alternating between person and agent. The agent's long turn covers the
 * special cases: a project id "gone" that the served list lacks, so its name falls back to "a
 * project"; projects with and without details to show; and seven skills, enough to need the button
 * for the rest.
 */
function everyNote(): readonly SessionMessage[] {
  const session = createSession()
  // Saying null here makes "no project" a known value, with which the next message from the person
  // is compared.
  session.user([note('project', { project: null }), text('Tidy up my chats about trips')])
  session.agent([
    text('That is done.'),
    note('chatChanges', {
      changes: [
        { chat, field: 'title', before: 'Untitled', after: 'Choir tour' },
        { chat, field: 'project', before: null, after: 'trips' },
        { chat: '2026-05-04-plan-x8', field: 'project', before: null, after: 'gone' },
      ],
    }),
    note('setupChanges', {
      instructions: { file: 'AGENTS.md', before: 'Be brief', after: 'Be brief\n\nBook trips by train where there is one.' },
      changes: [
        { kind: 'app', change: 'added', name: 'Calendar' },
        { kind: 'memory', change: 'added', name: 'trains', memory: { before: null, after: 'Takes the train where there is one.' } },
        { kind: 'memory', change: 'removed', name: 'coaches', memory: { before: 'Likes coaches', after: null } },
        {
          kind: 'project',
          change: 'changed',
          name: 'Trips by train',
          fields: [
            { field: 'name', before: 'Trips', after: 'Trips by train' },
            { field: 'color', before: 'coral', after: 'moss' },
          ],
          project: { id: 'trips', before: { name: 'Trips', color: 'coral' }, after: { name: 'Trips by train', color: 'moss' } },
        },
        { kind: 'project', change: 'removed', name: 'Coaches' },
        { kind: 'project', change: 'changed', name: 'Choir' },
        ...Array.from({ length: 7 }, (_, index) => ({ kind: 'skill' as const, change: 'added' as const, name: `skill-${index + 1}` })),
      ],
    }),
  ])
  // Two instructions change here: the project goes from null to Trips by train, and the
  // workspace's text goes from nothing to "Be brief". The folder note has only a removal, because
  // added folders alone draw nothing.
  session.user([
    note('project', { project: { id: 'trips', name: 'Trips by train' } }),
    note('workspaceInstructions', { file: 'AGENTS.md', instructions: 'Be brief' }),
    note('folderChanges', { added: [], removed: [folder('/home/maren/Documents/Old offers')] }),
    text('And compare the prices'),
  ])
  session.agent('On it.')
  // Going back to null gives the note that the chat moved out.
  session.user([note('project', { project: null }), text('Thanks')])
  return session.messages
}

/**
 * Built once when the module loads, so that drawing the scene again passes the same messages.
 */
const messages = everyNote()
const shown = transcriptOf(messages)

export function EveryNote() {
  const { sessionId } = messages[0].metadata
  return (
    <Surroundings>
      <div className="h-screen bg-background text-foreground">
        <MessageScrollerProvider autoScroll={false}>
          <MessageScroller>
            <MessageScrollerViewport>
              <MessageScrollerContent className="mx-auto w-[min(var(--transcript-column),calc(100%-50px))] pt-4 pb-10">
                <Transcript
                  chatId={chat}
                  hasOlder={false}
                  isLoadingOlder={false}
                  isRunning={false}
                  messages={shown}
                  onLoadOlder={() => {}}
                  onRetry={() => {}}
                  sessionId={sessionId}
                />
              </MessageScrollerContent>
            </MessageScrollerViewport>
          </MessageScroller>
        </MessageScrollerProvider>
      </div>
    </Surroundings>
  )
}
