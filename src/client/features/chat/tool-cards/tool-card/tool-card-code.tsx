import { cn } from '../../../../kit/tools/cn.ts'
import { CodeBlock } from '../../../../common/code-blocks/code-block.tsx'

type ToolCardCodeProps = { className?: string; code: string; language?: string }

/** Text as written or printed, in the size for cards. Its section decides whether lines wrap. Even long text is rendered at once. */
export const ToolCardCode = ({ className, code, language }: ToolCardCodeProps) => (
  <div className={cn(CODE_CLASS_NAME, className)}>
    <CodeBlock code={code} language={language} />
  </div>
)

/** In a diff, the background of added and removed lines goes from edge to edge. */
const CODE_CLASS_NAME = [
  'min-w-0 [&_.code-highlight]:px-3.5! [&_.code-highlight]:py-2.25! [&_.code-highlight]:text-xs! [&_.code-highlight]:leading-4.5!',
  'group-data-wrapped/section:[&_.code-highlight]:whitespace-pre-wrap! group-data-wrapped/section:[&_.code-highlight]:wrap-anywhere',
  '[&_[data-language=diff]_.syntax-tag]:bg-(--code-inserted) [&_[data-language=diff]_.syntax-tag]:text-inherit!',
  '[&_[data-language=diff]_:is(.syntax-tag,.syntax-deleted)]:inline-block [&_[data-language=diff]_:is(.syntax-tag,.syntax-deleted)]:px-3.5',
  '[&_[data-language=diff]_:is(.syntax-tag,.syntax-deleted)]:-mx-3.5 [&_[data-language=diff]_:is(.syntax-tag,.syntax-deleted)]:min-w-[calc(100%+1.75rem)]',
].join(' ')
