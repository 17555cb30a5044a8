import { memo, type RefObject, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { CodeBlock } from '../../../../common/code-blocks/code-block.tsx'
import { NotebookMarkdown, NotebookOutputView, OUTPUT_BLOCK_CLASS } from './notebook-output.tsx'
import type { NotebookCell } from './read/parse-notebook.ts'
import { onceNear } from '../../../../kit/hooks/use-near-viewport.ts'

type NotebookCellViewProps = { cell: NotebookCell; language: string }

/** Memoised, so that a cell that is unchanged in the file's next version isn't drawn again, even if it has moved. */
export const NotebookCellView = memo(
  function NotebookCellView({ cell, language }: NotebookCellViewProps) {
    const { executionCount, outputs, source, type } = cell
    if (type === 'markdown')
      return (
        <div className="@min-[520px]:pl-18">
          <NotebookMarkdown source={source} />
        </div>
      )
    if (type === 'raw') return <pre className={cn(OUTPUT_BLOCK_CLASS, 'text-muted-foreground @min-[520px]:ml-18')}>{source}</pre>
    return (
      <>
        <div className="flex">
          <CellGutter label={`In [${executionCount ?? ' '}]:`} />
          <NotebookCode code={source} language={language} />
        </div>
        {outputs.map((output, index) => (
          <div className="mt-2 flex" key={index}>
            <CellGutter
              className={output.type === 'json' ? undefined : 'pt-1'}
              label={'executionCount' in output && output.executionCount !== null ? `Out[${output.executionCount}]:` : ''}
            />
            <div className="min-w-0 flex-1">
              <NotebookOutputView output={output} />
            </div>
          </div>
        ))}
      </>
    )
  },
  (before, now) =>
    before.language === now.language &&
    (['type', 'source', 'executionCount', 'outputs'] as const).every((part) => before.cell[part] === now.cell[part]),
)

/** Shows beside a cell when it was run. A narrow notebook leaves this out to give the cells more room. */
const CellGutter = ({ className, label }: { className?: string; label: string }) => (
  <div
    className={cn(
      'hidden w-18 flex-none pt-3 pr-3 text-right text-2xs text-muted-foreground tabular-nums select-none @min-[520px]:block',
      className,
    )}
  >
    {label}
  </div>
)

/** A cell's code. It is plain until it comes near the view, and then highlighted. */
function NotebookCode({ code, language }: { code: string; language: string }) {
  const block = useRef<HTMLDivElement>(null)
  const isNear = useIsNearViewport(block)
  return (
    <div className="min-w-0 flex-1 rounded-lg bg-muted text-read" ref={block}>
      <CodeBlock code={code} language={isNear ? language : undefined} />
    </div>
  )
}

const NEAR_PX = 600

/** Whether an element has ever been near the notebook's view. It stays true, so that highlighted code keeps its colours. */
function useIsNearViewport(ref: RefObject<Element | null>): boolean {
  const [isNear, setNear] = useState(false)
  useEffect(() => (ref.current ? onceNear(ref.current, () => setNear(true), NEAR_PX) : undefined), [ref])
  return isNear
}
