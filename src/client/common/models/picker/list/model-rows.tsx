/*
 * Draws the flat list of rows as groups with headings. sectionsOf first cuts the list at its
 * headers, then each section becomes a command group whose items report a chosen model or a wish
 * to fold or unfold. Nothing is kept here: the caller owns the rows, the current model and the
 * folding. The item values, which are model URIs or row types, are what the surrounding command
 * uses to track the highlight.
 */
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { Check } from 'lucide-react'
import type { ModelListRow } from '../../lists/connections.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { ModelIcon } from '../../main-model/model-icon.tsx'
import { AIProviderIcon } from '../../../providers/ai-provider-icon.tsx'
import { CommandGroup, CommandItem } from '../../../../kit/ui/command.tsx'
import { FuzzyHighlight } from '../../../../kit/ui/fuzzy-highlight.tsx'

type ModelRowsProps = {
  /**
   * In display order. A header applies to the rows after it, up to the next header or the
   * "show-fewer" row.
   */
  rows: readonly ModelListRow[]
  /** The chat's model, as the list has it. */
  current: AIGatewayModelURI | undefined
  onChoose: (uri: AIGatewayModelURI) => void
  /**
   * Gets true to unfold the list and false to collapse it.
   */
  onShowAll: (showAll: boolean) => void
}

/** The rows for a connection's models or for search results. */
export const ModelRows = ({ current, onChoose, onShowAll, rows }: ModelRowsProps) =>
  sectionsOf(rows).map(({ header, rows: own }, index) => (
    <CommandGroup
      heading={
        header && (
          <span className="flex items-center gap-1.5">
            {header.provider && <AIProviderIcon className="size-3.5 shrink-0" type={header.provider} />}
            <span className="truncate">{header.label}</span>
          </span>
        )
      }
      key={index}
    >
      {own.map((row) => {
        switch (row.type) {
          case 'auto':
          case 'model':
            // If the list has no current model, the comparison is false for each row and no check
            // mark appears.
            return <Model isCurrent={row.model.uri === current} key={row.model.uri} onChoose={onChoose} row={row} />
          case 'show-all':
          case 'show-fewer':
            return (
              <CommandItem
                className="text-muted-foreground"
                key={row.type}
                onSelect={() => onShowAll(row.type === 'show-all')}
                value={row.type}
              >
                {row.type === 'show-all' ? 'Show all' : 'Show fewer'}
              </CommandItem>
            )
        }
      })}
    </CommandGroup>
  ))

type Header = Extract<ModelListRow, { type: 'header' }>
type Section = { header?: Header; rows: Exclude<ModelListRow, Header>[] }
/**
 * For example, auto, header A, model 1, header B, show-fewer gives three sections: auto without a
 * heading, A with model 1, and show-fewer alone. B has no rows and is dropped.
 */
function sectionsOf(rows: readonly ModelListRow[]): Section[] {
  // Starts with a section without a heading, so rows before the first header have a place and
  // `at(-1)` always finds one.
  const sections: Section[] = [{ rows: [] }]
  for (const row of rows) {
    if (row.type === 'header') sections.push({ header: row, rows: [] })
    // The row that expands or collapses the list doesn't belong to any heading.
    else if (row.type === 'show-fewer') sections.push({ rows: [row] })
    else sections.at(-1)?.rows.push(row)
  }
  // Removes the starting section if the list began with a header, and headings that nothing
  // follows.
  return sections.filter((section) => section.rows.length)
}

type ModelProps = {
  isCurrent: boolean
  onChoose: (uri: AIGatewayModelURI) => void
  /**
   * Matches both the auto and the model row, so one component can draw either. The ranges mark the
   * parts of the name to highlight.
   */
  row: { model: AIGatewayModel; sub?: string; nameRanges?: readonly number[] | null } & ({ type: 'auto' } | { type: 'model' })
}

function Model({ isCurrent, onChoose, row }: ModelProps) {
  const { name, note, restricted, uri } = row.model
  // The reason for a restriction takes the place of the usual second line. It isn't truncated
  // below, so that it can be read in full.
  const second = restricted?.message ?? row.sub
  return (
    <CommandItem
      aria-current={isCurrent || undefined}
      // Disabled rows are normally faded, but this one explains why it is disabled.
      className="data-[disabled=true]:opacity-100"
      disabled={restricted !== undefined}
      onSelect={() => onChoose(uri)}
      title={note}
      value={uri}
    >
      <span className={cn('flex', restricted && 'opacity-50')}>
        <ModelIcon model={row.model} />
      </span>
      <span className="grid min-w-0 flex-1">
        <span className={cn('truncate', restricted && 'opacity-50')}>
          {row.type === 'auto' ? 'Auto' : <FuzzyHighlight ranges={row.nameRanges ?? undefined} text={name.trim()} />}
        </span>
        {second && <span className={cn('text-xs text-muted-foreground', !restricted && 'truncate')}>{second}</span>}
      </span>
      {isCurrent && <Check size={14} strokeWidth={2} />}
    </CommandItem>
  )
}
