import '../pet/pet.css'
import { EmoPet } from '../pet/EmoPet.tsx'
import { PET_KINDS, type PetKind } from '../pet/pet-rules.ts'
import { usePetState } from '../pet/pet-state-machine.ts'

interface PetCardsProps {
  readonly value: PetKind
  readonly onChange: (kind: PetKind) => void
}

/** The pets as they feel right now. */
export function PetCards({ value, onChange }: PetCardsProps) {
  const state = usePetState()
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
          <EmoPet kind={id} state={state} size={44} />
          <span>
            {name}
            <small>{description}</small>
          </span>
        </button>
      ))}
    </div>
  )
}
