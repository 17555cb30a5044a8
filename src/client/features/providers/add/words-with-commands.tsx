import { CopyButton } from '../../../kit/ui/copy-button.tsx'

/** Shows a message from the main process. A line that is a terminal command is set apart, with a way to copy it. */
export const WordsWithCommands = ({ text }: { text: string }) =>
  text.split('\n').map((line) =>
    line.startsWith('sudo ') ? (
      <span className="my-1.5 flex items-center gap-2 rounded-md bg-muted py-1 pr-1 pl-2.5 text-left text-foreground" key={line}>
        <code className="min-w-0 flex-1 font-mono text-xs wrap-anywhere select-text">{line}</code>
        <CopyButton iconSize={14} label="Copy command" onCopy={() => navigator.clipboard.writeText(line)} size="icon-sm" tooltip="Copy" />
      </span>
    ) : (
      <span key={line}>{line} </span>
    ),
  )
