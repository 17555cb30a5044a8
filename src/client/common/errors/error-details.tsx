import { ChevronDown } from 'lucide-react'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../kit/ui/collapsible.tsx'
import { extractErrorInfo, formatCause, normalizeErrors, type ErrorInformation } from './error-info.ts'

/** The messages of a thrown value's errors, with their stacks collapsed. */
export function ErrorDetails({ error }: { error: unknown }) {
  const errorInfos = normalizeErrors(error).map(extractErrorInfo)
  return (
    <div className="grid gap-3">
      <ul className="grid gap-2 select-text">
        {errorInfos.map(({ cause, code, message }, index) => (
          <li className="rounded-md bg-muted px-3 py-2 wrap-anywhere" key={index}>
            {message}
            {code && <code className="ml-2 font-mono text-xs text-muted-foreground">{code}</code>}
            {cause !== undefined && <p className="mt-1 text-xs text-muted-foreground">{formatCause(cause)}</p>}
          </li>
        ))}
      </ul>
      <StackTraceCollapsible errorInfos={errorInfos} hasMultiple={errorInfos.length > 1} />
    </div>
  )
}

function StackTraceCollapsible({ errorInfos, hasMultiple }: { errorInfos: readonly ErrorInformation[]; hasMultiple: boolean }) {
  if (!errorInfos.some(({ stack }) => stack)) return null
  return (
    <Collapsible className="grid gap-2">
      <CollapsibleTrigger className="group flex items-center gap-1 justify-self-start text-xs text-muted-foreground">
        <ChevronDown className="transition-transform duration-(--time-quick) group-data-[state=open]:rotate-180" size={14} />
        Error detail{hasMultiple && 's'}
      </CollapsibleTrigger>
      <CollapsibleContent className="grid gap-3">
        {errorInfos.map(
          ({ stack }, index) =>
            stack && (
              <div className="grid gap-1" key={index}>
                {hasMultiple && <h2 className="text-xs font-medium">Error {index + 1}</h2>}
                <pre className="max-h-48 overflow-auto rounded-md bg-muted p-3 font-mono text-xs select-text">{stack}</pre>
              </div>
            ),
        )}
      </CollapsibleContent>
    </Collapsible>
  )
}
