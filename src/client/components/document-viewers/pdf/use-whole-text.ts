import { useDocumentPermissions, useDocumentState, useRegistry } from '@embedpdf/core/react'
import { stripPdfUnwantedMarkers } from '@embedpdf/models'
import { useCallback } from 'react'

/** The engine may answer a few stray letters for a page without any. */
const STRAY_LETTERS = 16

/** Reads the text of all pages; rejects where the document allows no copies. */
export function useWholeText(documentId: string): () => Promise<string> {
  const { registry } = useRegistry()
  const { canCopyContents } = useDocumentPermissions(documentId)
  const document = useDocumentState(documentId)?.document
  return useCallback(async () => {
    if (!registry || !document) throw new Error('The document is closed')
    if (!canCopyContents) throw new Error('The document allows no copies')
    const engine = registry.getEngine()
    const texts: string[] = []
    for (const page of document.pages) {
      const text = await engine.extractText(document, [page.index]).toPromise()
      const isEmpty = text.length < STRAY_LETTERS && !(await engine.getPageGeometry(document, page).toPromise()).runs.length
      if (!isEmpty) texts.push(stripPdfUnwantedMarkers(text))
    }
    return texts.join('\n')
  }, [canCopyContents, document, registry])
}
