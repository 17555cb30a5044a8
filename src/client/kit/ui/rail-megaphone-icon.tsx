/** The feedback icon. It is a single path, so that parts don't overlap visibly in a translucent colour. */
export const RailMegaphoneIcon = ({ className }: { className?: string }) => (
  <svg
    aria-hidden
    className={className}
    fill="none"
    stroke="currentColor"
    strokeLinecap="round"
    strokeLinejoin="round"
    strokeWidth={14}
    viewBox="0 0 256 256"
  >
    <path d="M40 88H152Q190 88 224 52V204Q190 168 152 168H40A16 16 0 0 1 24 152V104A16 16 0 0 1 40 88ZM152 88V200A16 16 0 0 1 136 216H120A16 16 0 0 1 104 200V168" />
  </svg>
)
