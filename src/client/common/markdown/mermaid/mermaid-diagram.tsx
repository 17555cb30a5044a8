/*
 * Shows a diagram's source as a code block until renderMermaid has returned an SVG for it. Drawing
 * starts when the box is near the viewport, and again when the code or theme changes.
 */
import { useContext, useEffect, useState } from 'react'
import { useNearViewport } from '../../../kit/hooks/use-near-viewport.ts'
import { MarkdownCodeBlock } from '../../code-blocks/markdown-code-block.tsx'
import { ThemeProviderContext } from '../../base/theme-provider.tsx'

const RETRY_DELAYS_MS = [1000, 5000]

/** A diagram, or its source until it can be rendered. If the source becomes invalid, the last diagram stays. */
export function MermaidDiagram({ code, language }: { code: string; language: string }) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const { isNear, ref } = useNearViewport()
  const [svg, setSvg] = useState<string>()
  useEffect(() => {
    if (!isNear) return
    let isWanted = true
    let retry: ReturnType<typeof setTimeout> | undefined
    // Only a rejection is tried again, after 1000 ms and then 5000 ms, so at most three attempts.
    // Invalid source resolves to undefined and just leaves svg alone.
    const draw = (failures: number) => {
      const drawing = import('./render-mermaid.ts').then(({ renderMermaid }) => renderMermaid({ code, theme }))
      drawing.then(
        (drawn) => isWanted && drawn && setSvg(drawn),
        () => {
          if (isWanted && failures < RETRY_DELAYS_MS.length) retry = setTimeout(draw, RETRY_DELAYS_MS[failures], failures + 1)
        },
      )
    }
    draw(0)
    // A drawing under way can't be stopped, so the flag keeps its late result from replacing a
    // newer one.
    return () => {
      isWanted = false
      clearTimeout(retry)
    }
  }, [code, isNear, theme])
  return (
    <div className="markdown-diagram" data-drawn={svg ? '' : undefined} ref={ref}>
      {svg ? <div dangerouslySetInnerHTML={{ __html: svg }} /> : <MarkdownCodeBlock code={code} language={language} />}
    </div>
  )
}
