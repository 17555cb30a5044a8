/*
 * Renders a tool's label, description and parameters as a read-only sheet with one button, which
 * hands over to a chat through `onAsk`. It holds no state and sends no request, so a different
 * tool simply replaces what is shown.
 */
import type { AppTool } from '../../../../shared/apps/listed-app.ts'
import { Markdown } from '../../../common/markdown/markdown.tsx'
import { Prose } from '../../../common/markdown/prose.tsx'
import { GlyphButton } from '../../../kit/ui/glyph-button.tsx'
import { labelOf } from './capabilities.ts'

type ToolSheetProps = {
  /**
   * Completes the sentence about tools that make changes; the one for reading tools doesn't
   * mention the app.
   */
  appName: string
  /** Opens a chat in which the person can ask for this tool. */
  onAsk: () => void
  /**
   * Either a tool that makes changes or a reading tool with at least one required parameter, as
   * `AppTools` gives the other reading tools their own pane.
   */
  tool: AppTool
}

/** Describes a tool that the page doesn't run itself, and its parameters. */
export function ToolSheet({ appName, onAsk, tool }: ToolSheetProps) {
  // `isRead` selects only the sentence under the title; the rest of the sheet is the same for both
  // kinds. The heading uses `labelOf`, like the list, so that a tool has the same name in both
  // places.
  const { description, isRead, name, params } = tool
  // Parts that a tool lacks are left out, so one without a description and parameters shrinks to
  // its header. The line under a parameter joins what is known: a required `string` reads “string
  // · required”, an optional one just “string”, and a required one without a type just “required”.
  // Parameter names are the React keys and have to be unique within the tool.
  return (
    <article className="grid min-w-0 gap-3">
      <header className="flex min-w-0 items-center gap-3">
        <div className="min-w-0 flex-1">
          <h2 className="truncate text-sm font-semibold">{labelOf(name)}</h2>
          <p className="text-xs text-muted-foreground">
            {isRead
              ? 'Reads something you name. Ask in a chat to use it.'
              : `Changes things in ${appName}. Runs only when you ask in a chat.`}
          </p>
        </div>
        <GlyphButton className="flex-none" onClick={onAsk} size="sm">
          Ask
        </GlyphButton>
      </header>
      <div className="grid min-w-0 gap-3 select-text">
        {description && (
          <Prose headings="card" size="sm">
            <Markdown hideImages markdown={description} />
          </Prose>
        )}
        {params.length > 0 && (
          <dl className="grid min-w-0 gap-3 border-t border-border pt-3 text-sm">
            {params.map((param) => (
              <div className="grid min-w-0 grid-cols-[minmax(5rem,9rem)_minmax(0,1fr)] gap-x-4" key={param.name}>
                <dt className="min-w-0">
                  <span className="block truncate font-mono text-xs leading-4.5" title={param.name}>
                    {param.name}
                  </span>
                  <span className="block truncate text-xs text-muted-foreground">
                    {[param.type, param.required && 'required'].filter(Boolean).join(' · ')}
                  </span>
                </dt>
                <dd className="min-w-0 wrap-anywhere">
                  {param.description}
                  {param.enum && (
                    <span className="mt-1 flex flex-wrap gap-1 first:mt-0">
                      {param.enum.map((value) => (
                        <code className="rounded-xs bg-muted px-1.5 text-xs" key={value}>
                          {value}
                        </code>
                      ))}
                    </span>
                  )}
                </dd>
              </div>
            ))}
          </dl>
        )}
      </div>
    </article>
  )
}
