import { useMutation } from '@tanstack/react-query'
import { useTranscriptServices } from '../../../common/chats/contexts.ts'
import { showError } from '../../../kit/ui/toast/index.ts'

type StopController = { busy: boolean; stop: (processId: string) => void; stopAll: () => void }

/** Stops a process that the agent of a chat, or of one of its tasks, left running. The list of processes shows the result. */
export function useStopBackgroundProcess(chatId: string | undefined, sessionId?: string): StopController {
  const { stopAllProcesses, stopProcess } = useTranscriptServices()
  const one = useMutation({
    mutationFn: (input: { id: string; processId: string; sessionId?: string }) => asked(stopProcess)(input),
    onError: (cause) => showError('Couldn’t stop the command', { description: 'It may still be running.', cause }),
  })
  const all = useMutation({
    mutationFn: (input: { id: string; sessionId?: string }) => asked(stopAllProcesses)(input),
    onError: (cause) => showError('Couldn’t stop the commands', { description: 'Some may still be running.', cause }),
  })
  const owner = sessionId ? { sessionId } : {}
  return {
    busy: one.isPending || all.isPending,
    stop: (processId) => chatId && one.mutate({ id: chatId, processId, ...owner }),
    stopAll: () => chatId && all.mutate({ id: chatId, ...owner }),
  }
}

/** Without a way to ask, rejects, so that nothing appears to have been stopped. */
const asked = <Input>(ask: ((input: Input) => Promise<unknown>) | undefined) =>
  ask ?? (() => Promise.reject(new Error('This transcript cannot stop commands')))
