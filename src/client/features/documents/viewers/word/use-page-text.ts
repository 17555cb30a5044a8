import type { EditorView } from 'prosemirror-view'
import { useEffect, useEffectEvent } from 'react'
import { setForms } from '../../../../kit/tools/clipboard-forms.ts'
import { copiedHtml } from './copied-html.ts'
import { cellsBefore, copiedText, selectedSlice } from './copied-text.ts'

/** Matches a piece of the document's main text on a page. Headers and footers count their positions separately. */
const TEXT = '.layout-page-content .layout-run[data-pm-start]'

type End = { node: Node; place: number }

/**
 * Copies selected text from the document itself, because the drawn pages hold it line by line and only near the view. Also replaces the
 * component's context menu, which is meant for editing, with the window's.
 */
export function usePageText(host: HTMLElement | null, viewOf: () => EditorView | null | undefined): void {
  const getView = useEffectEvent(viewOf)
  useEffect(() => {
    if (!host) return undefined
    const left = new AbortController()
    const { signal } = left
    let ends: { from?: End; to?: End } = {}
    // The selection may span the whole window. It counts here only if it begins in the part of the screen that shows this document.
    const selected = () => {
      const selection = getSelection()
      const range = selection?.rangeCount && !selection.isCollapsed ? selection.getRangeAt(0) : undefined
      const part = host.closest('[data-keyboard-home], [inert], body')
      return range?.intersectsNode(host) && part?.contains(selection!.anchorNode) ? range : undefined
    }
    const note = () => {
      const range = selected()
      ends = range
        ? { from: endAt(range.startContainer, range.startOffset, ends.from), to: endAt(range.endContainer, range.endOffset, ends.to) }
        : {}
    }
    const copy = (event: ClipboardEvent) => {
      const [range, view] = [selected(), getView()]
      if (!range || !view || !event.clipboardData || event.defaultPrevented) return
      note()
      const { doc } = view.state
      const texts = Array.from(host.querySelectorAll<HTMLElement>(TEXT))
      let from = ends.from?.place ?? placeOf(texts.findLast((text) => range.comparePoint(text, 0) < 0)) ?? 0
      const after = texts.find((text) => range.comparePoint(text, 0) > 0)
      let to = ends.to?.place ?? (after ? Number(after.dataset.pmStart) : doc.content.size)
      // In the margin beside a line, the selection reaches to the next words. The line breaks between aren't meant.
      while (from < to && !doc.resolve(from).nodeAfter?.isInline) from++
      while (from < to && !doc.resolve(to).nodeBefore?.isInline) to--
      if (from >= to) return
      const { dom } = view.serializeForClipboard(selectedSlice(doc, from, to))
      dom.querySelector('tr')?.prepend(...Array.from({ length: cellsBefore(doc, from, to) }, () => document.createElement('td')))
      setForms(event.clipboardData, { html: copiedHtml(dom), text: copiedText(doc, from, to) })
      event.preventDefault()
    }
    const handMenuOn = (event: MouseEvent) => {
      event.preventDefault()
      event.stopPropagation()
      // The window's menu is about what is under the pointer.
      const { bubbles, button, cancelable, clientX, clientY, target } = event
      host.parentElement?.dispatchEvent(
        new MouseEvent('contextmenu', { bubbles, button, cancelable, clientX, clientY, relatedTarget: target }),
      )
    }
    // To the browser, each line is a paragraph.
    const selectParagraph = (event: MouseEvent) => {
      if (event.detail !== 3 || event.button !== 0 || !(event.target instanceof Element)) return
      const id = event.target.closest<HTMLElement>('[data-para-id]')?.dataset['paraId']
      const texts = id ? host.querySelectorAll(`[data-para-id="${CSS.escape(id)}"] .layout-run[data-pm-start]`) : []
      const [first, last] = [texts[0], texts[texts.length - 1]]
      if (!first || !last) return
      event.preventDefault()
      getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length)
    }
    // The component adds a page's header after the text, so what is selected from a line up to the header would be all below that line.
    const putHeadersFirst = new MutationObserver(() => {
      for (const header of host.querySelectorAll('.layout-page-content + .layout-page-header'))
        header.previousElementSibling?.before(header)
    })
    putHeadersFirst.observe(host, { childList: true, subtree: true })
    signal.addEventListener('abort', () => putHeadersFirst.disconnect())
    document.addEventListener('selectionchange', note, { signal })
    document.addEventListener('copy', copy, { signal })
    host.addEventListener('mousedown', selectParagraph, { capture: true, signal })
    host.addEventListener('contextmenu', handMenuOn, { capture: true, signal })
    return () => left.abort()
  }, [host])
}

/** The document position of one end of the selection. If its page is no longer drawn, the end keeps its last position. */
function endAt(node: Node, offset: number, before: End | undefined): End | undefined {
  const place = documentPositionAt(node, offset)
  if (place !== undefined) return { node, place }
  return before?.node.isConnected ? undefined : before
}

/** The document position of a place on a drawn page. */
export function documentPositionAt(node: Node, offset: number): number | undefined {
  const text = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(TEXT)
  if (!text) return undefined
  const beginning = document.createRange()
  beginning.setStart(text, 0)
  beginning.setEnd(node, offset)
  return Math.min(Number(text.dataset.pmStart) + beginning.toString().length, Number(text.dataset.pmEnd))
}

const placeOf = (text: HTMLElement | undefined) => text && Number(text.dataset.pmEnd)
