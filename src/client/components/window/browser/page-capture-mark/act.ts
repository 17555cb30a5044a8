import { toast } from '../../../ui/toast/index.ts'

/** For what shows by itself once it is done. */
export const act = (doing: Promise<unknown>): void =>
  void doing.catch((cause: unknown) => toast.error('Couldn’t change what the page may use', { cause }))
