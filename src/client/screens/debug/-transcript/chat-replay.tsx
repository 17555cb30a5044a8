/*
 * Reads a stored chat over RPC, cuts it to its last turns, turns these into frames and hands them
 * to the same player that scenarios use. Until the data is there, or if reading fails, the picker
 * stays in the header so that another chat can be chosen.
 */
import { useQuery } from '@tanstack/react-query'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import type { Scenario } from '../-scenarios/frame.ts'
import { chatFrames, lastTurns } from './chat-frames.ts'
import { ReplayPicker } from './replay-picker.tsx'
import { PlayedScenario } from './played-scenario.tsx'

const TURNS = 5

/** Plays the last turns of one of the workspace's chats. The chat is read only once. */
export function ChatReplay({ chatId }: { chatId: string }) {
  const { data, error } = useQuery({
    queryKey: ['debug-transcript-replay', chatId],
    queryFn: () => readReplay(chatId),
    gcTime: 0,
    refetchOnReconnect: false,
    refetchOnWindowFocus: false,
    retry: false,
    staleTime: Infinity,
  })
  if (data) return <PlayedScenario scenario={data} />
  return (
    <>
      <ReplayPicker id={chatId} name={chatId} />
      <p className="p-6 text-sm text-muted-foreground" role={error ? 'alert' : 'status'}>
        {error ? error.message : 'Reading this chat…'}
      </p>
    </>
  )
}

async function readReplay(chatId: string): Promise<Scenario> {
  const id = ChatIdSchema.parse(chatId)
  const { byId } = rpcClient.workspace.chats
  const chat = await byId.call({ id })
  if (!chat) throw new Error('This chat no longer exists.')
  const { sessionId, title } = chat
  // A chat without a session has no messages to ask for. Its empty list gives no frames, and the
  // player then says that nothing was said yet.
  const [stored, notes] = sessionId
    ? await Promise.all([rpcClient.workspace.message.list.call({ id, sessionId }), readNotes({ id, sessionId })])
    : [[], new Set<string>()]
  return { chat: chatId, frames: chatFrames(lastTurns(stored, TURNS)), id: chatId, name: title || chatId, notes, script: [] }
}

const { developerNotes } = rpcClient.workspace.message.live

async function readNotes(input: Parameters<typeof developerNotes.call>[0]): Promise<ReadonlySet<string>> {
  // The notes come as a live stream, but a replay needs one snapshot, so returning inside the loop
  // takes the first value and closes the stream.
  for await (const notes of await developerNotes.call(input)) return new Set(notes.map(({ id }) => id))
  return new Set()
}
