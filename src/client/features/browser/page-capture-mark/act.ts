import { toast } from '../../../kit/ui/toast/index.ts'

/** Runs an action whose success is visible by itself, and reports a failure. */
export const act = (doing: Promise<unknown>): void =>
  void doing.catch((cause: unknown) => toast.error('Couldn’t change what the page may use', { cause }))
