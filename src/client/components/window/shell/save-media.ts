import { rpcClient } from '../../../rpc/client.ts'
import { reasonOf } from '../../../rpc/reason-of.ts'
import { downloadBlob } from '../../open-elsewhere/download-file.ts'
import { toast } from '../../ui/toast/index.ts'

/** More does not go to the main process at once. */
const MOST_BYTES = 200 * 1024 * 1024

/** Saves a picture or film of the window where the person says. */
export async function saveMedia(address: string): Promise<void> {
  try {
    const fileName = nameIn(address)
    const media = await mediaAt(address)
    const isLarge = typeof media !== 'string' && media.size > MOST_BYTES
    if (isLarge) downloadBlob(media, fileName)
    if (isLarge || (await rpcClient.utils.saveMedia.call({ fileName, media })) === 'in-downloads') toast('It goes to your downloads')
  } catch (cause) {
    toast.error('Couldn’t save the file', { cause, description: reasonOf(cause) || undefined })
  }
}

/** Most sites let no other page read what it may show. The main process asks them for it. */
async function mediaAt(address: string): Promise<Blob | string> {
  try {
    const answer = await fetch(address)
    if (!answer.ok) throw new Error(`It was answered with ${answer.status}`)
    return await answer.blob()
  } catch (error) {
    if (address.startsWith('https:')) return address
    throw error
  }
}

/** What lies in the page itself has no name. */
function nameIn(address: string): string {
  try {
    return /^(?:blob|data):/.test(address) ? '' : decodeURIComponent(new URL(address).pathname.split('/').at(-1) ?? '')
  } catch {
    return ''
  }
}
