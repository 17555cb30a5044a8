import { Button } from '../../ui/button.tsx'

/** Asks which of two chats the feedback is to be about. */
export const OfferedElsewhere = ({ onKeep, onStartNew }: { onKeep: () => void; onStartNew: () => void }) => (
  <div className="grid gap-2.5 rounded-xl bg-muted p-3" role="group">
    <p className="text-pretty">
      You already started feedback about another chat. You can finish it first, or start new feedback about this one.
    </p>
    <div className="flex flex-wrap gap-2">
      <Button onClick={onKeep} size="sm" type="button">
        Keep writing
      </Button>
      <Button onClick={onStartNew} size="sm" type="button" variant="ghost">
        Start new
      </Button>
    </div>
  </div>
)
