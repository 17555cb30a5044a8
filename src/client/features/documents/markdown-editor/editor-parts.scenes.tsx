/*
 * Shows the parts of the live editor around a real session, with the server replaced by handlers
 * in the page. `open` installs the handlers, creates the session and returns it with its host and
 * the parts; `Parts` then renders these around the element that the editor lives in. The window
 * itself is the shared state: the handlers read and write it, and so do the tests. Front matter
 * reaches the parts by way of React state.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import type { EditorHost, EditorSession } from './editor-part.ts'
import './markdown-editor.css'

const queries = new QueryClient()
const FOLDER = '/home/maren/tour/'
const PICTURE =
  'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="120" height="60"><rect width="120" height="60" fill="teal"/></svg>'

/**
 * The tests find their places by these words and compare whole files, so changes here affect them.
 * The script, the `onerror` handler and the pictures on other hosts are there to show that nothing
 * runs or is requested.
 */
const DOCUMENT = `---
title: The tour
tags: [choir, travel]
place: { town: Ghent }
---

# The tour

See [the plan](plan.md), [its chat](tesselwick://chat/abc), [a page](https://coaches.example/ghent) and <kbd>Ctrl</kbd>+<kbd>K</kbd>, H<sub>2</sub>O.

\`\`\`ts:src/seats.ts title="Seats"
const seats = 49 // for all
\`\`\`

\`\`\`mermaid
flowchart LR
  A[Count heads] --> B[49 seats]
\`\`\`

\`\`\`message
To: Marta <marta@choir.example>
Subject: Seats

Hello Marta, how many of us come?
\`\`\`

\`\`\`files
out/Tour budget.xlsx
\`\`\`

$$
\\frac{a}{b} = c^2
$$

Half of it is $$\\frac12$$, which costs $5.

![A map](map.png) ![From afar](https://maps.example/a.png) <img src="map.png" alt="Small" width="40">

<div align="center"><b>Centred</b> <img src="https://maps.example/b.png" onerror="window.ran = 1"><script>window.ran = 1</script></div>

<details>
<summary>More of it</summary>

Inside the details.

</details>

<!-- A remark -->

The end.
`

/** The document's parts with a file in memory, whose folder receives pasted files. */
export function Parts() {
  const root = useRef<HTMLDivElement>(null)
  const [opened, setOpened] = useState<{
    host: EditorHost
    session: EditorSession
    parts: typeof import('./editor-parts.ts').EDITOR_PARTS
  }>()
  const [frontMatter, setFrontMatter] = useState({ text: '', revision: 0 })

  useEffect(() => {
    // `Object.assign` returns the window, so a later change to `window.takes` also reaches the
    // handlers.
    const state = Object.assign(window as unknown as Scene, { file: DOCUMENT, added: [], opened: [], takes: [] })
    void open(state, root.current!, (text) => setFrontMatter(({ revision }) => ({ text, revision: revision + 1 }))).then((made) => {
      state.leave = async () => {
        // Unmounts the parts at once, so that their cleanup can still hand unsaved source to the
        // session before it is destroyed.
        flushSync(() => setOpened(undefined))
        await made.session.destroy()
      }
      setOpened(made)
    })
  }, [])

  const props = opened && { ...opened, frontMatter: frontMatter.text, frontMatterRevision: frontMatter.revision }
  return (
    <QueryClientProvider client={queries}>
      <main className="h-screen overflow-auto bg-background p-12">
        <div className="prose prose-md prose-headings-document mx-auto max-w-[37rem] font-sans">
          {props && opened.parts.map(({ Above }, index) => Above && <Above {...props} key={index} />)}
          <div data-live-markdown="" ref={root} />
          {props && opened.parts.map(({ Beside }, index) => Beside && <Beside {...props} key={index} />)}
        </div>
      </main>
    </QueryClientProvider>
  )
}

export interface Scene {
  file: string
  added: { name?: string; from?: string; size: number }[]
  opened: string[]
  /** How long it takes to add each of the next files. */
  takes: number[]
  session: EditorSession
  /** Closes the document like a tab does. */
  leave: () => Promise<void>
}

async function open(state: Scene, root: HTMLElement, onFrontMatter: (frontMatter: string) => void) {
  let version = 1
  serveInPage({
    files: {
      readNewer: os.handler(() => ({ content: state.file, saveable: true, version: String(version) })),
      write: os.handler(({ input }) => {
        const { content } = input as unknown as { content: string }
        state.file = content
        return { ok: true, version: String(++version) }
      }),
      addFile: os.handler(async ({ input }) => {
        const { content, from, name } = input as unknown as { content?: string; from?: string; name?: string }
        // Noted before the wait, so the order is that of the requests, even if a later file is
        // ready first.
        state.added.push({ name, from, size: content?.length ?? 0 })
        // Each file uses up one time. Once the list is empty, `shift` gives undefined and the
        // timer fires without a delay.
        await new Promise((resolve) => setTimeout(resolve, state.takes.shift()))
        // A file without a name of its own takes the last part of `from`: "/x/plan.pdf" ends up as
        // "plan.pdf" in the folder.
        return { path: FOLDER + (name ?? from?.split('/').at(-1)) }
      }),
      missing: os.handler(({ input }) => ({
        missing: (input as unknown as { paths: string[] }).paths.filter((at) => !at.endsWith('.md')),
      })),
    },
  })
  // Loaded after the handlers are installed.
  const [{ createEditorSession }, { EDITOR_PARTS }, { fencesOf }] = await Promise.all([
    import('./session/editor-session.ts'),
    import('./editor-parts.ts'),
    import('./code-and-html/fence-records.ts'),
  ])
  const made = await createEditorSession({
    hostPath: `${FOLDER}notes.md`,
    initial: { content: DOCUMENT, version: '1' } as never,
    root,
    onExternalChange() {},
    onFrontMatter,
    onOpenLink: (target, inNewTab) => void state.opened.push(`${JSON.stringify(target)}${inNewTab ? ' beside' : ''}`),
    onStatus() {},
    onUnformatted() {},
    onUnsaveable() {},
    renderFence: fencesOf(root).render,
    // Other hosts get "", so nothing is loaded from them; any other address shows the same
    // drawing.
    resolveSrc: (address) => (/^(?:https?:|\/\/)/.test(address) ? '' : PICTURE),
  })
  state.session = made.session
  // Hands over the front matter up to the blank line before the first heading, including the line
  // break after its closing fence.
  onFrontMatter(DOCUMENT.slice(0, DOCUMENT.indexOf('\n# ') - 1 + 1).replace(/\n\n$/, '\n'))
  return { ...made, parts: EDITOR_PARTS }
}
