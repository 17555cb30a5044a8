import { toast } from '../../kit/ui/toast/index.ts'

/** One way of copying something, with the messages for success and failure. */
type CopyEntry = { copy: () => Promise<unknown>; done: string; failed: string }

export async function copying({ copy, done, failed }: CopyEntry): Promise<void> {
  try {
    await copy()
  } catch (cause) {
    toast.error(failed, { cause })
    return
  }
  toast.success(done)
}

/** Copies the text that the main process returns, such as the path of a chat's folder. */
export const writePath = async (read: () => Promise<string>): Promise<void> => navigator.clipboard.writeText(await read())

/** Copies a folder's path in the form in which people paste it into a terminal or a message. */
export async function copyFolderPath(hostPath: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(hostPath)
  } catch (cause) {
    toast.error('Couldn’t copy the path', { cause })
  }
}
