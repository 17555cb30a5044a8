import type { BackgroundProcessInfo, ProcessStopper } from '../../processes/background/process-record.ts'

const STOPPERS: Record<ProcessStopper, string> = { agent: 'you', conversation: 'the chat that started this task', user: 'the user' }

/** Who stopped a process, in words for the agent. */
export const stopper = ({ stoppedBy }: Pick<BackgroundProcessInfo, 'stoppedBy'>): string => (stoppedBy ? STOPPERS[stoppedBy] : 'a signal')

/** The shortest time worth mentioning is a second. */
export const atLeastOneSecond = (ms: number): number => Math.max(1000, ms)
