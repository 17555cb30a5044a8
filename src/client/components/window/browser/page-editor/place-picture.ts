import { rpcClient } from '../../../../rpc/client.ts'
import { hrefOfPath } from '../../../markdown-editor/insertions/document-links.ts'

/** Puts a picture into a page's folder; answers how the page names it. */
export async function placePicture(folder: string, { content, name }: { name: string; content: string }): Promise<string> {
  const { path } = await rpcClient.files.addFile.call({ folder, name, content })
  return hrefOfPath(path, folder)
}
