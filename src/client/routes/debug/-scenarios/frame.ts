import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { Act } from './acts.ts'

/** What just happened in a chat that is played back. */
export type Mark = {
  kind: 'user' | 'context' | 'notes' | 'pause' | 'empty-step' | 'call' | 'prose' | 'reasoning' | 'turn'
  phase?: 'queued' | 'streaming' | 'running' | 'done' | 'failed' | 'stopped' | 'capped' | 'settled'
  detail?: string
  /** The type of the call's part. */
  toolType?: string
}

/** A chat as it stood at one moment. Neighbouring frames share the messages that did not change. */
export type Frame = {
  messages: readonly SessionMessage[]
  mark: Mark
  isAgentRunning: boolean
  /** When it stood so, where the chat was a real one. */
  at?: number
}

/** A task that a scripted chat starts, with what it does meanwhile. */
export type ScriptedTask = {
  frames: readonly Frame[]
  title: string
  /** The words that it ends with. */
  ended: string
}

export type Scenario = {
  id: string
  name: string
  frames: readonly Frame[]
  /** What it was played from; empty for a chat that is replayed. */
  script: readonly Act[]
  /** By their sessions. */
  tasks?: Readonly<Record<string, ScriptedTask>>
  /** The chat that is replayed. */
  chat?: string
  /** The parts of that chat by which its agent was told something. */
  notes?: ReadonlySet<string>
}

/** A chat that was written to be played back. */
export type WrittenScenario = Omit<Scenario, 'chat' | 'frames' | 'notes'>
