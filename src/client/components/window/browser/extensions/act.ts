import { toast } from '../../../ui/toast/index.ts'

/** For what shows by itself once it is done. The main process says why an extension can't run. */
export const act = (doing: Promise<unknown>, failed: string): void =>
  void doing.catch((cause: unknown) => toast.error(failed, { cause, ...(cause instanceof Error && { description: cause.message }) }))
