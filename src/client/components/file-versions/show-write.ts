import type { QueryClient } from '@tanstack/react-query'
import { getComputerFileUrl } from '../../../shared/app-files.ts'
import { getFileType } from '../../lib/file-kinds.ts'
import { takeInFileWrites } from '../../lib/live-files/open-editors.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

/** Has everything that shows a file show what was just written to it. Settles once it does. */
export async function showWrite(client: QueryClient, hostPath: string, modifiedAt: number): Promise<void> {
  await takeInFileWrites(hostPath)
  if (getFileType({ filename: hostPath }) === 'image') await decoded(getComputerFileUrl({ hostPath, version: modifiedAt }))
  const { queryKey } = liveOptions(rpcClient.files.live.info)({ input: { path: hostPath } })
  client.setQueryData(queryKey, (facts: object | null | undefined) => ({ ...facts, modifiedAt }) as never)
  // The cache tells its readers after the call that changed it.
  await new Promise((resolve) => setTimeout(resolve))
}

/** A picture is in its place at once when it was decoded ahead; one that can't be is drawn as such by its view. */
async function decoded(url: string): Promise<void> {
  const picture = new Image()
  picture.src = url
  await picture.decode().catch(() => {})
}
