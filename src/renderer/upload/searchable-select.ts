import TomSelect from "tom-select/base";
import dropdownInput from "tom-select/plugins/dropdown_input/plugin.js";
import { element } from "../core/element.ts";
import { translate } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";

TomSelect.define("dropdown_input", dropdownInput);

const ROWS_PER_STEP = 100;
const MAX_ROWS = 5000;

interface SelectOption {
  value: string;
  text: string;
}

const withoutNumberSign = (text: string) => text.trim().toLowerCase().replace(/^#/, "");

/** By itself the search prefers short labels: for "4711", it lists "47112 (#9)" before "4711 (#1203)". */
function scoreExactMatchFirst(this: TomSelect, search: string) {
  const score = this.getScoreFunction(search);
  const wanted = withoutNumberSign(search);
  return (option: SelectOption) => {
    const isExact = [option.value, option.text].some((name) => withoutNumberSign(name) === wanted);
    return score(option) && score(option) + (isExact ? 10 : 0);
  };
}

/**
 * A select with a search field, laid over a native select. The native select holds the value and fires "change" for
 * the user's choices only.
 */
export class SearchableSelect {
  readonly #select: HTMLSelectElement;
  readonly #placeholderKey: TextKey;
  readonly #control: TomSelect;
  #values: string[] = [];

  constructor(select: HTMLSelectElement, placeholderKey: TextKey) {
    this.#select = select;
    this.#placeholderKey = placeholderKey;
    this.#control = new TomSelect(select, {
      plugins: ["dropdown_input"],
      allowEmptyOption: true,
      closeAfterSelect: true,
      openOnFocus: false,
      maxOptions: ROWS_PER_STEP,
      score: scoreExactMatchFirst,
      // Backspace edits the search text and never clears the choice.
      onDelete: () => false,
      render: { no_results: () => element("div", "no-results", translate("selectNoResults")) },
    });
    this.#behaveLikeNativeSelect();
    this.#listMoreRowsOnScroll();
    this.#exposeSearchField();
  }

  /** Replaces the options and selects `value`, or the first option when `value` is not listed. */
  setOptions(options: readonly SelectOption[], value: string | null | undefined) {
    const control = this.#control;
    control.clear(true);
    control.clearOptions();
    this.#select.replaceChildren();
    this.#values = options.map((option) => option.value);
    control.addOptions(options.map((option) => ({ ...option })));
    const chosen = options.find((option) => option.value === value) ?? options[0];
    if (chosen) control.setValue(chosen.value, true);
    control.control_input.placeholder = translate(this.#placeholderKey);
    if (control.isOpen) this.#restartList(false);
  }

  setDisabled(disabled: boolean) {
    if (this.#select.disabled !== disabled) this.#control.setDisabled(disabled);
    this.#control.wrapper.inert = disabled;
  }

  /** The select is one tab stop, and opens on a click, Enter, Space, ArrowDown or the first character of a search. */
  #behaveLikeNativeSelect() {
    const control = this.#control;
    const open = () => this.#restartList(true);
    // Without the library's delay, after which Enter could choose a patient from the unfiltered list.
    control.hook("instead", "onInput", open);
    control.hook("instead", "onClick", () => {
      if (control.isOpen) return control.close();
      control.control.focus();
      open();
    });
    control.control.addEventListener("keydown", (event) => {
      if (event.key === "Enter" || event.key === " ") event.preventDefault();
      // A typed character ends up in the search field, which has the focus by then.
      if (["Enter", "ArrowDown"].includes(event.key) || event.key.length === 1) open();
    });
    const closeOnTab = (event: KeyboardEvent) => {
      if (event.key !== "Tab") return;
      event.stopPropagation();
      control.close();
    };
    control.dropdown.addEventListener("keydown", closeOnTab, true);
  }

  /** Highlights what Enter takes: the best match of a search, otherwise the current choice. */
  #restartList(open: boolean) {
    const control = this.#control;
    const { value } = this.#select;
    const isSearch = control.inputValue().trim() !== "";
    this.#limitRows(ROWS_PER_STEP + (isSearch ? 0 : this.#values.indexOf(value)));
    control.refreshOptions(open);
    control.clearActiveOption();
    const bestMatch = control.dropdown_content.querySelector<HTMLElement>("[data-selectable]");
    control.setActiveOption(isSearch ? bestMatch : control.getOption(value));
  }

  #limitRows(count: number) {
    this.#control.settings.maxOptions = Math.min(count, MAX_ROWS);
  }

  /** Drawing thousands of rows at once takes about a second, so the list grows as the user scrolls. */
  #listMoreRowsOnScroll() {
    const control = this.#control;
    const list = control.dropdown_content;
    control.on("dropdown_close", () => this.#limitRows(ROWS_PER_STEP));
    list.addEventListener("scroll", () => {
      const { scrollTop, scrollHeight, clientHeight, childElementCount } = list;
      const hasMore = childElementCount < Math.min(control.currentResults?.total ?? 0, MAX_ROWS);
      if (!hasMore || scrollTop + 3 * clientHeight < scrollHeight) return;
      this.#limitRows(2 * childElementCount);
      control.refreshOptions(false);
      list.scrollTop = scrollTop;
    });
  }

  /** The search field has the focus while the list is open, so screen readers need the combobox attributes there. */
  #exposeSearchField() {
    const { control, control_input: searchField } = this.#control;
    const mirrored = ["role", "aria-controls", "aria-labelledby", "aria-expanded", "aria-activedescendant"];
    const mirror = () => {
      for (const name of mirrored) {
        const value = control.getAttribute(name);
        if (value === null) searchField.removeAttribute(name);
        else searchField.setAttribute(name, value);
      }
    };
    mirror();
    new MutationObserver(mirror).observe(control, { attributeFilter: mirrored });
    control.querySelector(".items-placeholder")?.remove();
    this.#select.hidden = true;
  }
}
