import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { blobOf } from '../../common/files/blob-of.ts'
import { downloadBlob } from '../../features/documents/open-elsewhere/download-file.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** The most that is sent to the main process at once. */
const MOST_BYTES = 200 * 1024 * 1024

/** Saves a picture or film from the window to a place that the person chooses. */
export async function saveMedia(address: string): Promise<void> {
  try {
    const fileName = nameIn(address)
    const media = await mediaAt(address)
    const isLarge = typeof media !== 'string' && media.size > MOST_BYTES
    if (isLarge) downloadBlob(media, fileName)
    if (isLarge || (await rpcClient.utils.saveMedia.call({ fileName, media })) === 'in-downloads')
      toast('Saving it to your downloads folder')
  } catch (cause) {
    toast.error('Couldn’t save the file', { cause, description: reasonOf(cause) || undefined })
  }
}

/** Most sites don't let other pages read their files. The main process then downloads the file itself. */
async function mediaAt(address: string): Promise<Blob | string> {
  try {
    const answer = await fetch(address)
    if (!answer.ok) throw new Error(`The server answered with ${answer.status}`)
    return await blobOf(answer)
  } catch (error) {
    if (address.startsWith('https:')) return address
    throw error
  }
}

/** Data inside the page has no file name. */
function nameIn(address: string): string {
  try {
    return /^(?:blob|data):/.test(address) ? '' : decodeURIComponent(new URL(address).pathname.split('/').at(-1) ?? '')
  } catch {
    return ''
  }
}
