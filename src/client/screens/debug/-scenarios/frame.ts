import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { Act } from './acts.ts'

/** What has just happened in a chat that is being played. */
export type Mark = {
  kind: 'user' | 'context' | 'notes' | 'pause' | 'empty-step' | 'call' | 'prose' | 'reasoning' | 'turn'
  phase?: 'queued' | 'streaming' | 'running' | 'done' | 'failed' | 'stopped' | 'capped' | 'settled'
  detail?: string
  /** The type of the call's part. */
  toolType?: string
}

/** A chat at one moment. Neighbouring frames share messages that haven't changed. */
export type Frame = {
  messages: readonly SessionMessage[]
  mark: Mark
  isAgentRunning: boolean
  /** The time of that moment, for a real chat. */
  at?: number
}

/** A task that a scripted chat starts, with its own frames. */
export type ScriptedTask = {
  frames: readonly Frame[]
  title: string
  /** The text with which the task ends. */
  ended: string
}

export type Scenario = {
  id: string
  name: string
  frames: readonly Frame[]
  /** The script that was played. Empty for a real chat. */
  script: readonly Act[]
  /** By the ids of their sessions. */
  tasks?: Readonly<Record<string, ScriptedTask>>
  /** The id of the real chat that is being played. */
  chat?: string
  /** The parts of that chat that told its agent something. */
  notes?: ReadonlySet<string>
}

/** A scripted chat. */
export type WrittenScenario = Omit<Scenario, 'chat' | 'frames' | 'notes'>
