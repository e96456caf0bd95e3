/** The Font and the Interior of a block of cells: what a macro gives them, for neither can be read here. */
import type { Range } from './cells.ts';
import { only, XlObject } from './objects.ts';
import type { HostState, MacroValue } from './types.ts';
import { toBool, toNum } from './values.ts';

/** VBA's number for a colour as "RRGGBB": its lowest byte is the red. */
function colourOf(x: MacroValue): string {
  const { v } = toNum(x);
  // The remainder keeps the sign of `v`, so the modulus is added and taken again to land in 0 to
  // 0xFFFFFF: -1 becomes 16777215, which is "FFFFFF".
  const n = ((Math.trunc(v) % 0x1000000) + 0x1000000) % 0x1000000;
  const [blue, green, red] = [n >> 16, (n >> 8) & 0xff, n & 0xff];
  // Red goes back on top, and the padding keeps leading zeros: 16711680 has only its blue byte
  // set, gives "FF" and is padded to "0000FF".
  return ((red << 16) | (green << 8) | blue).toString(16).toUpperCase().padStart(6, '0');
}

abstract class OfBlock extends XlObject {
  readonly range: Range;

  constructor(range: Range) {
    super();
    this.range = range;
  }
}

export class Font extends OfBlock {
  readonly kind = 'font';

  override set(name: string, value: MacroValue): void {
    const { xl, sheet, area } = this.range;
    // Names match in any case, but the default hands on the name as written, so the refusal thrown
    // by `XlObject.set` quotes the macro's own spelling.
    switch (name.toLowerCase()) {
      case 'bold':
        xl.format(sheet, area, { property: 'bold', value: toBool(value) });
        break;
      case 'italic':
        xl.format(sheet, area, { property: 'italic', value: toBool(value) });
        break;
      case 'color':
        xl.format(sheet, area, { property: 'color', value: colourOf(value) });
        break;
      case 'tintandshade':
        // Must come before `tidies`: it throws for anything but 0, so no other tint is passed on
        // as if it were 0.
        only(value, 0, 'a font colour lightened or darkened (TintAndShade)');
        xl.tidies('color', sheet, area, { property: 'fontTint', value: 0 });
        break;
      default:
        super.set(name, value);
    }
  }
}

export class Interior extends OfBlock {
  readonly kind = 'fill';

  override set(name: string, value: MacroValue): void {
    const { xl, sheet, area } = this.range;
    const fill = (colour: string): void => xl.format(sheet, area, { property: 'fill', value: colour });
    // Call this only after `only` has let the value through, since the state passed on is a
    // constant and not what the macro gave.
    const already = (state: HostState): void => xl.tidies('fill', sheet, area, state);
    switch (name.toLowerCase()) {
      case 'color':
        fill(colourOf(value));
        break;
      case 'pattern':
        // -4142 has to be caught before the check below, which accepts nothing but 1 and would
        // refuse it. It ends in the same "none" fill as ColorIndex does.
        if (toNum(value).v === -4142) {
          fill('none');
          break;
        }
        only(value, 1, 'a fill with a pattern other than solid');
        already({ property: 'fillPattern', value: 'solid' });
        break;
      case 'patterncolorindex':
        only(value, -4105, "a fill pattern's own colour");
        already({ property: 'patternColor', value: 'automatic' });
        break;
      case 'tintandshade':
        only(value, 0, 'a fill lightened or darkened (TintAndShade)');
        already({ property: 'fillTint', value: 0 });
        break;
      case 'patterntintandshade':
        only(value, 0, 'a fill lightened or darkened (TintAndShade)');
        already({ property: 'patternTint', value: 0 });
        break;
      case 'colorindex':
        only(value, -4142, 'a fill colour by its number in the old palette (ColorIndex)');
        fill('none');
        break;
      default:
        super.set(name, value);
    }
  }
}
