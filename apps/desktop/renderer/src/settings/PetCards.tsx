import { PET_KINDS, type PetKindId } from './preferences.ts'

interface PetCardsProps {
  readonly value: PetKindId
  readonly onChange: (kind: PetKindId) => void
}

export function PetCards({ value, onChange }: PetCardsProps) {
  return (
    <div className="tiles tiles--3">
      {PET_KINDS.map(({ id, name, description }) => (
        <button
          key={id}
          type="button"
          className="tile tile--pet"
          aria-pressed={id === value}
          onClick={() => onChange(id)}
        >
          <span>
            {name}
            <small>{description}</small>
          </span>
        </button>
      ))}
    </div>
  )
}
