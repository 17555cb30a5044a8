import { createContext, useContext } from 'react'

/** A command that the agent left running, or that ended after its call. */
export type ChatCommand = {
  id: string
  sessionId: string
  command?: string
  /** In milliseconds since the epoch. */
  startedAt: number
  /** How long it ran; missing while it runs. */
  ranMs?: number
  /** When it is ended if it still runs. */
  dueAt?: number
}

/** In the order of their start, which none leaves as it ends: the next one's Stop stays where the person sees it. */
export const inTheirPlaces = (running: readonly ChatCommand[], ended: readonly ChatCommand[] = []): ChatCommand[] =>
  [...running, ...ended].toSorted((one, other) => one.startedAt - other.startedAt)

/** The commands of the chat and its tasks, the oldest first. The chat's screen provides them (`useChatCommands`). */
export const ChatCommandsContext = createContext<readonly ChatCommand[]>([])
export const useTranscriptCommands = (): readonly ChatCommand[] => useContext(ChatCommandsContext)

/** The chat's screen around a transcript. Without one, nothing in it can be stopped. */
type TranscriptSurface = {
  onStopCommand: (command: ChatCommand) => void
  /** The end of what a command has printed so far. */
  readOutput?: (command: ChatCommand) => Promise<string>
}
export const TranscriptSurfaceContext = createContext<TranscriptSurface | undefined>(undefined)
