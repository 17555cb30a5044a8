import { toast } from '../../components/ui/toast/index.ts'

/** One way of copying something, with what is said of it afterwards. */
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

/** Puts what the main process answers on the clipboard, such as where a chat's things are. */
export const writePath = async (read: () => Promise<string>): Promise<void> => navigator.clipboard.writeText(await read())

/** A folder's path as a person pastes it into a terminal or a message. */
export async function copyFolderPath(hostPath: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(hostPath)
  } catch (cause) {
    toast.error('Couldn’t copy the path', { cause })
  }
}
