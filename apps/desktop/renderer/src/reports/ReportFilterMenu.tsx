/*
 * A button that opens a menu of filter values with their counts. The parent owns the value:
 * picking an option only reports it through onPick, and the button's text and its lit state follow
 * from the value that comes back.
 */
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import { ALL, type FilterOption } from './usage-filter.ts'

interface ReportFilterMenuProps {
  readonly label: string
  /**
   * With one option or none, the menu adds a line saying that there is nothing to filter yet.
   */
  readonly options: readonly FilterOption[]
  readonly value: string
  readonly onPick: (value: string) => void
}

/** Shows only what belongs to one provider or model. */
export function ReportFilterMenu({ label, options, value, onPick }: ReportFilterMenuProps) {
  const { open, button, menu } = useMenu()
  // ALL counts as no filter, so the button shows its plain label and isn't lit. A value that
  // matches no option ends up the same way.
  const chosen = value === ALL ? undefined : options.find((option) => option.value === value)
  return (
    <>
      <Button
        look="quiet"
        className="filter"
        on={Boolean(chosen)}
        title={chosen ? `${label}筛选：${chosen.text}` : `${label}筛选`}
        {...button}
      >
        <span className="cut">{chosen?.text ?? label}</span>
        <Icon name="chevron-down" size={12} />
      </Button>
      {open ? (
        <Menu label={`${label}筛选`} className="filter-menu" {...menu}>
          {options.map((option) => (
            <MenuItem
              key={option.value}
              checked={option.value === value}
              title={option.text}
              onSelect={() => onPick(option.value)}
            >
              <span className="line">
                <span className="cut grow">{option.text}</span>
                <span className="count">{option.count}</span>
              </span>
            </MenuItem>
          ))}
          {options.length > 1 ? null : <p className="menu__head">该范围内还没有可筛选的数据</p>}
        </Menu>
      ) : null}
    </>
  )
}
