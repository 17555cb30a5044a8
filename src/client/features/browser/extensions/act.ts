import { toast } from '../../../kit/ui/toast/index.ts'

/** Runs an action whose success is visible by itself, and reports a failure. The main process supplies the reason. */
export const act = (doing: Promise<unknown>, failed: string): void =>
  void doing.catch((cause: unknown) => toast.error(failed, { cause, ...(cause instanceof Error && { description: cause.message }) }))
