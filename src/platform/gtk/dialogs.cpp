#include "platform/gtk/dialogs.h"

#include <future>

#include "base/files.h"
#include "base/text.h"
#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

GtkMessageType typeOf(const Message& message) {
  return message.kind == Message::error ? GTK_MESSAGE_ERROR : GTK_MESSAGE_INFO;
}

}  // namespace

GtkDialog* newMessage(const Message& message, GtkWindow* parent) {
  auto flags = GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT);
  auto* dialog = GTK_DIALOG(
      ::gtk_message_dialog_new(parent, flags, typeOf(message), GTK_BUTTONS_NONE, "%s", message.title.c_str()));
  ::gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", message.text.c_str());
  for (int i = int(message.buttons.size()) - 1; i >= 0; --i)  // the first, which Enter presses, stands last
    ::gtk_dialog_add_button(dialog, message.buttons[std::size_t(i)].c_str(), i);
  ::gtk_dialog_set_default_response(dialog, 0);
  ::gtk_window_set_keep_above(GTK_WINDOW(dialog), true);  // or another window that stays on top could hide it
  return dialog;
}

namespace {

// The text of a message that stands below a page. A long one scrolls.
GtkWidget* newText(const Message& message) {
  constexpr int highest = 150, lineInNarrowWindow = 60;  // pixels; letters, by which the height is found
  auto* text = ::gtk_label_new(nullptr);
  g_autofree char* markup =
      ::g_markup_printf_escaped("<b>%s</b>\n%s", message.title.c_str(), text::trimmed(message.text).c_str());
  ::gtk_label_set_markup(GTK_LABEL(text), markup);
  ::gtk_label_set_line_wrap(GTK_LABEL(text), true);
  ::gtk_label_set_max_width_chars(GTK_LABEL(text), lineInNarrowWindow);
  ::gtk_label_set_xalign(GTK_LABEL(text), 0);
  auto* room = ::gtk_scrolled_window_new(nullptr, nullptr);
  ::gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(room), GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
  ::gtk_scrolled_window_set_propagate_natural_height(GTK_SCROLLED_WINDOW(room), true);
  ::gtk_scrolled_window_set_max_content_height(GTK_SCROLLED_WINDOW(room), highest);
  ::gtk_widget_set_hexpand(room, true);
  ::gtk_widget_set_can_focus(room, false);
  ::gtk_container_add(GTK_CONTAINER(room), text);
  return room;
}

// `answer` gets the number of the button. It is dropped when the window closes before. Nothing here can take the focus:
// a Tab, and then a blank, may be meant for the page.
void showBelowPage(GtkWindow* window, const Message& message, std::function<void(int)> answer) {
  auto* bar = GTK_INFO_BAR(::gtk_info_bar_new());
  ::gtk_info_bar_set_message_type(bar, typeOf(message));
  ::gtk_container_add(GTK_CONTAINER(::gtk_info_bar_get_content_area(bar)), newText(message));
  for (int i = 0; i < int(message.buttons.size()); ++i) {
    auto* button = ::gtk_info_bar_add_button(bar, ("_" + message.buttons[std::size_t(i)]).c_str(), i);
    ::gtk_widget_set_can_focus(button, false);
    // Two questions may have buttons with one letter, which GTK would only lead from one to the next.
    connect(button, "mnemonic-activate", [](GtkWidget* button, gboolean) {
      ::gtk_button_clicked(GTK_BUTTON(button));
      return true;
    });
  }
  connect(bar, "response", [answer = std::move(answer)](GtkInfoBar* bar, int button) {
    answer(button);
    ::gtk_widget_destroy(GTK_WIDGET(bar));
  });
  ::gtk_box_pack_end(GTK_BOX(::gtk_bin_get_child(GTK_BIN(window))), GTK_WIDGET(bar), false, false, 0);
  ::gtk_widget_show_all(GTK_WIDGET(bar));
}

// One file dialog, from its opening until `done` was called.
class Choice {
 public:
  Choice(Dialogs& dialogs, FileChoice choice, std::function<void(std::vector<Chosen>)> done)
      : dialogs_(dialogs), choice_(std::move(choice)), done_(std::move(done)) {}

  void open(GtkWindow* parent);

 private:
  void onResponse(int response);
  std::vector<Chosen> chosen() const;
  bool hasExtension(const std::string& path) const;
  bool mayReplace(const std::string& path) const;

  Dialogs& dialogs_;
  const FileChoice choice_;
  const std::function<void(std::vector<Chosen>)> done_;
  GtkFileChooserNative* native_ = nullptr;
};

GtkFileChooserAction actionOf(FileChoice::Kind kind) {
  if (kind == FileChoice::folder) return GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER;
  return kind == FileChoice::save ? GTK_FILE_CHOOSER_ACTION_SAVE : GTK_FILE_CHOOSER_ACTION_OPEN;
}

GtkFileFilter* toGTK(const FileFilter& filter) {
  auto* converted = ::gtk_file_filter_new();
  ::gtk_file_filter_set_name(converted, filter.name.c_str());
  std::string pattern = "*.";
  for (char c : filter.extension) pattern += fmt::format("[{}{}]", char(g_ascii_tolower(c)), char(g_ascii_toupper(c)));
  ::gtk_file_filter_add_pattern(converted, pattern.c_str());
  return converted;
}

void Choice::open(GtkWindow* parent) {
  native_ = ::gtk_file_chooser_native_new(choice_.title.c_str(), parent, actionOf(choice_.kind), nullptr, nullptr);
  auto* chooser = GTK_FILE_CHOOSER(native_);
  ::gtk_file_chooser_set_select_multiple(chooser, choice_.kind == FileChoice::files);
  ::gtk_file_chooser_set_local_only(chooser, false);
  if (choice_.filter) ::gtk_file_chooser_add_filter(chooser, toGTK(*choice_.filter));
  if (choice_.kind == FileChoice::save) ::gtk_file_chooser_set_current_name(chooser, choice_.suggestedName.c_str());
  connect(native_, "response", [this](GtkNativeDialog*, int response) { onResponse(response); });
  ::gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(native_), true);
  ::gtk_native_dialog_show(GTK_NATIVE_DIALOG(native_));
}

void Choice::onResponse(int response) {
  auto paths = response == GTK_RESPONSE_ACCEPT ? chosen() : std::vector<Chosen>();
  if (choice_.kind == FileChoice::save && !paths.empty()) {
    if (!hasExtension(paths[0].path)) paths[0].path += "." + choice_.filter->extension;
    if (!mayReplace(paths[0].path)) return ::gtk_native_dialog_show(GTK_NATIVE_DIALOG(native_));
  }
  done_(std::move(paths));
  ::g_object_unref(native_);
  delete this;
}

std::vector<Chosen> Choice::chosen() const {
  std::vector<Chosen> paths;
  auto* files = ::gtk_file_chooser_get_files(GTK_FILE_CHOOSER(native_));
  for (auto* item = files; item; item = item->next) {
    auto* file = G_FILE(item->data);
    auto path = taken(::g_file_get_path(file));
    paths.push_back(path.empty() ? Chosen{false, taken(::g_file_get_uri(file))} : Chosen{true, path});
  }
  ::g_slist_free_full(files, ::g_object_unref);
  return paths;
}

bool Choice::hasExtension(const std::string& path) const {
  return !choice_.filter ||
         text::sameIgnoringCase(fs::path(path).extension().string(), "." + choice_.filter->extension);
}

// The dialog's own question isn't enough: it looks at the name without its extension, and the name may
// still be completed to another file's after that.
bool Choice::mayReplace(const std::string& path) const {
  std::error_code unknown;
  if (!fs::exists(path, unknown)) return true;
  auto name = fs::path(path).filename().string();
  return dialogs_.ask({.title = fmt::format("A file named “{}” already exists.", name),
                       .text = "Do you want to replace it?",
                       .buttons = {"Replace", "Cancel"}}) == 0;
}

}  // namespace

int Dialogs::ask(const Message& message) {
  if (loop_.onMainThread()) {
    g_autoptr(GtkWidget) dialog = GTK_WIDGET(g_object_ref(newMessage(message, windows_.front())));
    int response = ::gtk_dialog_run(GTK_DIALOG(dialog));
    ::gtk_widget_destroy(dialog);  // the end of its window may have done so already
    return std::max(response, -1);
  }
  auto answer = std::make_shared<std::promise<int>>();
  auto button = answer->get_future();
  loop_.post([this, message, answer = std::move(answer)] {
    if (auto* window = windows_.main())
      showBelowPage(window, message, [answer](int button) { answer->set_value(button); });
  });
  try {
    return button.get();
  } catch (const std::future_error&) {  // its window has closed
    return -1;
  }
}

void Dialogs::choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) {
  loop_.post([this, choice = std::move(choice), done = std::move(done)] {
    (new Choice(*this, choice, done))->open(windows_.front());
  });
}

}  // namespace pelora::platform::gtk
