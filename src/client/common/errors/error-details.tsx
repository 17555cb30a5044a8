/*
 * Turns a thrown value into a list of readable entries behind a collapsed trigger. The value is
 * first split into separate errors, then each is reduced to a message and whatever code, cause and
 * stack it has, and the parts that are absent are left out.
 */
import { ChevronDown } from 'lucide-react'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../kit/ui/collapsible.tsx'
import { extractErrorInfo, formatCause, normalizeErrors } from './error-info.ts'

/** The messages and stacks of a thrown value's errors, for reports. Collapsed, because they say nothing to most people. */
export function ErrorDetails({ error }: { error: unknown }) {
  // A thrown `null` becomes one entry with the general message, but empty entries within a list
  // are dropped: `['a', null]` gives one entry, and `[null]` gives none.
  const errorInfos = normalizeErrors(error).map(extractErrorInfo)
  // Decides only the label: two entries give “Error details”, while one or none gives “Error
  // detail”.
  const hasMultiple = errorInfos.length > 1
  return (
    <Collapsible className="grid gap-2">
      <CollapsibleTrigger className="group flex items-center gap-1 justify-self-start text-xs text-muted-foreground">
        <ChevronDown className="transition-transform duration-(--time-quick) group-data-[state=open]:rotate-180" size={14} />
        Error detail{hasMultiple && 's'}
      </CollapsibleTrigger>
      <CollapsibleContent>
        <ul className="grid gap-2 select-text">
          {errorInfos.map(({ cause, code, message, stack }, index) => (
            <li className="grid gap-1 rounded-md bg-muted px-3 py-2 text-xs wrap-anywhere" key={index}>
              <p>
                {message}
                {code && <code className="ml-2 font-mono text-muted-foreground">{code}</code>}
              </p>
              {cause !== undefined && <p className="text-muted-foreground">{formatCause(cause)}</p>}
              {stack && <pre className="max-h-48 overflow-auto font-mono">{stack}</pre>}
            </li>
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  )
}
