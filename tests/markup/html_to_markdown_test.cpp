#include "markup/html_to_markdown.h"

#include <gtest/gtest.h>

#include "markup/charset.h"

namespace pelora::markup {
namespace {

std::string convert(std::string_view html) {
  return htmlToMarkdown(html, "https://docs.example.com/guide/start.html?v=2");
}

struct Case {
  const char *html, *markdown;
};

TEST(HTMLToMarkdown, ConvertsWhatPagesConsistOf) {
  const Case cases[] = {
      {"<h2>Setup <a href='#setup'>¶</a></h2>text<p>more", "## Setup\n\ntext\n\nmore\n"},
      {"<p>a<b> bold </b>and <i>slanted</i>, <del>gone</del><br>next", "a **bold** and _slanted_, ~~gone~~  \nnext\n"},
      {"<p>un<i>frigging</i>believable 2*3*4, snake_case, 5 * 6",
       "un*frigging*believable 2\\*3\\*4, snake_case, 5 * 6\n"},
      {"<p># no heading<p>1. no list<p>vector&lt;int&gt; [x](y)",
       "\\# no heading\n\n1\\. no list\n\nvector\\<int> [x\\](y)\n"},
      {"<ul><li>a<ul><li>b</ul><li><p>c<p>d</ul><ol start=9><li>x<li>y</ol>",
       "- a\n  - b\n- c\n\n  d\n\n9. x\n10. y\n"},
      {"<ul><li>a</li><ul><li>b</li></ul></ul><ul><li>c</ul>", "- a\n  - b\n\n+ c\n"},
      {"<blockquote><p>a<p>b</blockquote>", "> a\n>\n> b\n"},
      {"<pre><code class='x language-cpp'>if (a &lt; b)\n  ```</code></pre>", "````cpp\nif (a < b)\n  ```\n````\n"},
      {"<h2><div>Title</div></h2><h3></h3><p>text", "## Title\n\ntext\n"},
      {"<pre><code>one</code><code>two</code><button>Copy</button></pre>", "```\none\ntwo\n```\n"},
      {"Call <code>a `b`</code>", "Call `` a `b` ``\n"},
      {"<img alt='Sales per month' src=x.png> and <img src=y.png>", "Sales per month and\n"},
      {"<table><tr><th>Name<th>Size<tr><td>a|b<td><p>1<p>2<tr><td colspan=2>all</table>",
       "| Name | Size |\n| --- | --- |\n| a\\|b | 1<br>2 |\n| all |  |\n"},
      {"<table><tr><td rowspan=2>a<td>b<tr><td>c</table>", "| a | b |\n| --- | --- |\n|  | c |\n"},
      {"<table><tr><td>a<td rowspan=2>b<tr><td>c<tr><td>d<td>e</table>",
       "| a | b |\n| --- | --- |\n| c |  |\n| d | e |\n"},
      {"<table><tr><td><h2>Menu</h2><td><table><tr><td>x<td>y<tr><td>1<td>2</table></table>",
       "## Menu\n\n| x | y |\n| --- | --- |\n| 1 | 2 |\n"},
  };
  for (const auto& [html, markdown] : cases) EXPECT_EQ(convert(html), markdown) << html;
}

TEST(HTMLToMarkdown, MakesLinksAbsolute) {
  const Case cases[] = {
      {"<a href=next.html#a>x</a>", "[x](https://docs.example.com/guide/next.html#a)\n"},
      {"<a href='/a b?c=1&amp;d=2'>x</a>", "[x](https://docs.example.com/a%20b?c=1&d=2)\n"},
      {"<a href=//other.org>x</a>", "[x](https://other.org/)\n"},
      {"<a href=mailto:a@b.org>x</a>", "[x](mailto:a@b.org)\n"},
      {"<a href=https://en.example.org/Rust_(language)>x</a>", "[x](<https://en.example.org/Rust_(language)>)\n"},
      {"<a href=https://b.org/>https://b.org/</a>", "<https://b.org/>\n"},
      {"<a href='javascript:alert(1)'>x</a> <a href=#below>y</a>", "x y\n"},
      {"<base href=https://cdn.org/v1/><a href=a>x</a>", "[x](https://cdn.org/v1/a)\n"},
      {"<a href=a><h3>Title</h3><p>Text</a>",
       "### [Title](https://docs.example.com/guide/a)\n\n[Text](https://docs.example.com/guide/a)\n"},
  };
  for (const auto& [html, markdown] : cases) EXPECT_EQ(convert(html), markdown) << html;
}

TEST(HTMLToMarkdown, LeavesOutWhatIsNoContent) {
  const Case cases[] = {
      {"<title>News &amp; more</title><style>p{}</style><script>x()</script><nav>Home</nav><p>Text",
       "# News & more\n\nText\n"},
      {"<title>Site</title><div>Menu</div><main><h1>Title</h1>Text</main><footer>Imprint", "# Title\n\nText\n"},
      {"<div>Text</div><main></main>", "Text\n"},
      {"<ul><li>Menu<li role=main>Text</ul>", "Text\n"},
      {"<p>a<span aria-hidden=true>icon</span><span style='display:none'>x</span><svg><text>y</text></svg>", "a\n"},
      {"<h3><button>Question</button></h3><p>Answer <button>Share</button>", "### Question\n\nAnswer\n"},
      {"Donau\u00ADdampf\u00A0schiff", "Donaudampf schiff\n"},
      {"", ""},
  };
  for (const auto& [html, markdown] : cases) EXPECT_EQ(convert(html), markdown) << html;
}

// Half the web is written like this, and browsers agree on what it means.
TEST(HTMLToMarkdown, ReadsFaultyPagesAsBrowsersDo) {
  const Case cases[] = {
      {"<b>a<p>b</b>c<p><i>d<b>e</i>f</b>g", "**a**\n\n**b**c\n\n_d_***e*f**g\n"},
      {"<div><form><div>a</form>b</div>c</div>d</p>e", "ab\n\nc\n\nd\n\ne\n"},
      {"<table><p>a</p><tr><td><b>b<td>c</div><tr><td>d<td>e</table>f",
       "a\n\n| **b** | c |\n| --- | --- |\n| d | e |\n\nf\n"},
      {"<select><option>a<input>b<textarea><p>c</textarea>", "b\n"},
      {"a<svg><title>b</title><path></svg>c<svg><g>d<p>e", "ac\n\ne\n"},
      {"<table><svg><td><title><select></table>a", "a\n"},
      {"<script><!-- write('<script>a</script>') --></script>b<!-->c<!-- > -->d</ e>", "bcd\n"},
      {"a < b &copy2024 R&D &lbrace;&#150;&rarr;&#x1F600; &who;</p", "a < b ©2024 R&D {–→😀 \\&who;\n"},
      {"<a href='?a=1&copy=2&amp;d'>x</a>", "[x](https://docs.example.com/guide/start.html?a=1&copy=2&d)\n"},
  };
  for (const auto& [html, markdown] : cases) EXPECT_EQ(convert(html), markdown) << html;
}

std::string repeated(std::string_view part, std::size_t bytes) {
  std::string text;
  while (text.size() < bytes) text += part;
  return text;
}

// Each takes minutes, gigabytes or the whole stack when it is read without care.
TEST(HTMLToMarkdown, SurvivesPagesMadeToHarm) {
  constexpr std::size_t size = 1 << 18;
  const std::string link(1900, 'x');
  const std::string pages[] = {
      repeated("<div>x", 4 * size),
      repeated("<ul><li>x", size / 8),
      repeated("<b><i></b>x", size / 8),
      "<table><tr>" + repeated("<td rowspan=60000 colspan=1000>x", size / 2) + repeated("<tr><td>x", size / 2),
      "<a href=" + link + ">" + repeated("<p>x", size),
      "<a href=" + link + ">" + repeated("<b>x</b>y", size),
      "<div class='" + repeated("a ", size) + "'>" + repeated("<pre>x</pre>", size),
      "<div " + repeated("a ", size) + ">" + repeated("<pre>x</pre>", size),
      "<table><tr><td>" + repeated("|", size) + "<td>x<tr><td>",
      repeated("*`[\\", size),
      std::string(size, '\0'),
      std::string(size, '\xFF'),
  };
  for (const auto& page : pages) {
    auto start = std::chrono::steady_clock::now();
    auto text = htmlToMarkdown(page, "https://docs.example.com/");
    auto time = std::chrono::steady_clock::now() - start;
    EXPECT_LT(time, std::chrono::seconds(30)) << page.substr(0, 60);
    EXPECT_LT(text.size(), 64u << 20) << page.substr(0, 60);
  }
}

TEST(Charset, FollowsThePageAndItsHeader) {
  const struct {
    std::string page, contentType, text;
  } cases[] = {
      {"caf\xE9 \x80", "text/html; charset=ISO-8859-1", "café €"},
      {"caf\xE9", "text/html", "café"},
      {"<meta charset=\"shift_jis\">\x93\xFA", "", "<meta charset=\"shift_jis\">日"},
      {"caf\xC3\xA9 \xFF", "text/html; charset=utf-8", "café \uFFFD"},
      {"a\xFF z", "text/html; charset=euc-jp", "a\uFFFD z"},
      {"x", "text/html; charset=nonsense", "x"},
  };
  for (const auto& [page, contentType, text] : cases) EXPECT_EQ(toUTF8(page, contentType), text) << contentType;
}

}  // namespace
}  // namespace pelora::markup
