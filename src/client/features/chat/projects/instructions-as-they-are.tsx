/** A project's instructions, for the person to read before they decide about them. */
export const InstructionsAsTheyAre = ({ children }: { children: string }) => (
  <p className="max-h-40 w-full overflow-y-auto rounded-md bg-muted px-2.5 py-2 text-xs wrap-anywhere whitespace-pre-wrap" dir="auto">
    {children}
  </p>
)
