import type { DocxEditorRef } from '@eigenpal/docx-editor-react'
import type { Node as DocumentNode } from 'prosemirror-model'
import { useEffect, useEffectEvent } from 'react'

/**
 * Follows links within the document, such as those of its contents. The component itself scrolls slowly and looks for the place too early, so it
 * would only reach the page.
 */
export function usePageLinks(host: HTMLElement | null, editorOf: () => ReturnType<DocxEditorRef['getEditorRef']> | undefined): void {
  const follow = useEffectEvent((event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a[href^="#"]') : null
    const [name, editor] = [link?.getAttribute('href')?.slice(1), editorOf()]
    const place = name && editor ? bookmarkIn(editor.getState()?.doc, name) : undefined
    if (place === undefined) return
    event.preventDefault()
    event.stopPropagation()
    editor?.highlightRange(place, place)
  })
  useEffect(() => {
    if (!host) return undefined
    const onClick = (event: MouseEvent) => follow(event)
    host.addEventListener('click', onClick, { capture: true })
    return () => host.removeEventListener('click', onClick, { capture: true })
  }, [host])
}

/** The document position of the first text after a bookmark. */
function bookmarkIn(document: DocumentNode | undefined, name: string): number | undefined {
  let place: number | undefined
  document?.descendants((node, position) => {
    const bookmarks = node.attrs['bookmarks'] as { name: string }[] | undefined
    if (place === undefined && bookmarks?.some((bookmark) => bookmark.name === name)) place = position + 1
    return place === undefined
  })
  return place
}
