import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import type { FileType } from '@tesselwick/shared/kinds-of-file.ts'
import { folderOf, nameOf } from '../../../shared/host-path.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { getFileType } from '../../common/file-visuals/file-kinds.ts'
import { openFileWith } from '../../common/files/open/open-outside.ts'
import { formsOfMarkdown } from '../../common/markdown/copy/forms-of-markdown.ts'
import { formulaMarkup } from '../../common/markdown/pipeline/formula-markup.ts'
import { resolveImageSrc } from '../../features/documents/markdown-editor/insertions/resolve-image-src.ts'
import type { PrintedChat } from '../../features/chat/transcript/printed-chats.ts'
import { escapedHtml } from '../../kit/tools/clipboard-forms.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { printSheet } from './print-sheet.ts'

/** Prints notes, pictures and plain text, and has any other file's own program print it. */
export function printFile(path: string): void {
  const print = PRINTERS[getFileType({ filename: nameOf(path) })] ?? openToPrint
  print(path).catch((cause: unknown) => toast.error(`Couldn’t print ${nameOf(path)}`, { cause, description: reasonOf(cause) }))
}

/** Prints a chat as it is copied. */
export async function printChat(read: () => Promise<PrintedChat>): Promise<void> {
  try {
    const { html, name } = await read()
    await printSheet(name, html)
  } catch (cause) {
    toast.error('Couldn’t print the chat', { cause, description: reasonOf(cause) })
  }
}

/** Only the program that shows a file outside knows how it should look on paper. */
async function openToPrint(path: string): Promise<void> {
  const { appName, launchAppPath } = await rpcClient.files.openTarget.call({ path })
  if (launchAppPath) openFileWith({ hostPath: path }, launchAppPath)
  else if ((await rpcClient.utils.openPath.call({ filepath: path })).isProgram) return void toast('Programs can’t be printed')
  void toast(`Opened in ${appName ?? 'another app'}, where you can print it`)
}

async function printMarkdown(path: string): Promise<void> {
  const { content } = await rpcClient.files.read.call({ path })
  const { html } = await formsOfMarkdown(content, { formulaMarkup, pictureAt: (address) => resolveImageSrc(address, folderOf(path)) })
  await printSheet(nameOf(path), html)
}

async function printText(path: string): Promise<void> {
  const { content } = await rpcClient.files.read.call({ path })
  await printSheet(nameOf(path), `<pre>${escapedHtml(content)}</pre>`)
}

async function printPicture(path: string): Promise<void> {
  const src = resolveImageSrc(fileUrlOf(path), folderOf(path))
  try {
    await Object.assign(new Image(), { src }).decode()
  } catch {
    // The browser can't show this format.
    return openToPrint(path)
  }
  await printSheet(nameOf(path), `<img src="${escapedHtml(src)}">`)
}

const PRINTERS: Partial<Record<FileType, (path: string) => Promise<void>>> = {
  code: printText,
  image: printPicture,
  markdown: printMarkdown,
  text: printText,
}
