import { expect, test } from 'vitest'
import type { Layout, Mount } from '../../shell/contracts.ts'
import { agentSpellingOfFileUrls, OUTSIDE_FILE_ADDRESS } from './file-url-spelling.ts'

const at = (hostRoot: string, shellRoot = hostRoot): Mount => ({ hostRoot, shellRoot, readOnly: false })
const spelled = (text: string, ...folders: Mount[]) =>
  agentSpellingOfFileUrls(text, { chat: at('/home/ann/site'), folders, skills: [], temp: [] } as unknown as Layout)

test.each<[said: string, reads: string, ...folders: Mount[]]>([
  ['Opened file:///home/ann/site/a%20b.html?x=1#top', 'Opened file:///home/ann/site/a%20b.html?x=1#top'],
  // Addresses as browsers write them, and as the app does.
  ["file:///home/ann/R&D%20'24'/a.pdf", 'file:///rd/a.pdf', at("/home/ann/R&D '24'", '/rd')],
  ['file:///home/ann/R%26D/a.pdf', 'file:///rd/a.pdf', at('/home/ann/R&D', '/rd')],
  ['file:///home/ann/Caf%C3%A9/a.pdf, then', 'file:///cafe/a.pdf, then', at('/home/ann/Café', '/cafe')],
  // The innermost of two folders applies.
  ['file:///data/in/x file:///data/y', 'file:///inner/x file:///outer/y', at('/data', '/outer'), at('/data/in', '/inner')],
  ['file:///C:/Work/report.pdf', 'file:///c/Work/report.pdf', at('C:\\Work', '/c/Work')],
  ['file:///c/Work/report.pdf', 'file:///c/Work/report.pdf', at('C:\\Work', '/c/Work')],
  // Another folder with the same beginning, and files that the agent may not see.
  ['file:///home/ann/site-old/x', OUTSIDE_FILE_ADDRESS],
  ['"file:///home/ann/.ssh/id_rsa" (file:///etc/passwd)', `"${OUTSIDE_FILE_ADDRESS}" (${OUTSIDE_FILE_ADDRESS})`],
  ['file://server/share/plan.pdf', OUTSIDE_FILE_ADDRESS],
  ['file:///home/ann/site/a.html?tesselwick-page-edit=3f-9&x=1', 'file:///home/ann/site/a.html?x=1'],
  ['file:///home/ann/site/a.html?x=1&tesselwick-page-edit=3f-9#top', 'file:///home/ann/site/a.html?x=1#top'],
  ['https://x.test/?u=file', 'https://x.test/?u=file'],
])('%s reads %s', (said, reads, ...folders) => {
  expect(spelled(said, ...folders)).toBe(reads)
})
