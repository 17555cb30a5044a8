import { createContext, useContext } from 'react'

/** A command that the agent left running, or that ended after its call. */
export type ChatCommand = {
  id: string
  sessionId: string
  command?: string
  /** What the agent said that it is for. */
  explanation?: string
  /** In milliseconds since the epoch. */
  startedAt: number
  /** How long the command ran. Missing while it runs, and if it ended with the app. */
  ranMs?: number
  /** It ended because the app was closed. */
  isEndedByQuit?: boolean
  /** When the command will be stopped if it is still running. */
  dueAt?: number
}

/** Orders commands by their start. One that ends keeps its place, so that the next one's Stop button doesn't move. */
export const inTheirPlaces = (running: readonly ChatCommand[], ended: readonly ChatCommand[] = []): ChatCommand[] =>
  [...running, ...ended].toSorted((one, other) => one.startedAt - other.startedAt)

/** The commands of the chat and its tasks, oldest first. The chat's screen provides them with `useChatCommands`. */
export const ChatCommandsContext = createContext<readonly ChatCommand[]>([])
export const useTranscriptCommands = (): readonly ChatCommand[] => useContext(ChatCommandsContext)

/** What the chat's screen gives to the transcript in it. Without a screen, nothing in the transcript can be stopped. */
type TranscriptSurface = {
  onStopCommand: (command: ChatCommand) => void
  /** Returns the end of what a command has printed so far. */
  readOutput?: (command: ChatCommand) => Promise<string>
}
export const TranscriptSurfaceContext = createContext<TranscriptSurface | undefined>(undefined)
